import { Minus, Plus } from "lucide-react";
import { useState } from "react";
import { t } from "../i18n";
import { IconButton } from "./Button";

interface Props {
  label: string;
  value: number;
  least: number;
  most: number;
  onChange: (value: number) => void;
}

/** A field for a small whole number, with buttons for one less and one more. */
export function Stepper({ label, value, least, most, onChange }: Props) {
  // Whether the user has emptied the field to type another number.
  const [empty, setEmpty] = useState(false);
  const change = (to: number) => onChange(Math.min(most, Math.max(least, to)));
  return (
    <div
      role="group"
      aria-label={label}
      className="inline-flex items-center rounded-lg border border-control"
    >
      <IconButton
        label={t("common.less")}
        icon={<Minus size={14} aria-hidden />}
        disabled={value <= least}
        onClick={() => change(value - 1)}
      />
      <input
        aria-label={label}
        inputMode="numeric"
        value={empty ? "" : value}
        onChange={(event) => {
          const digits = event.target.value.replace(/\D/g, "");
          setEmpty(!digits);
          if (digits) change(Number(digits));
        }}
        onBlur={() => setEmpty(false)}
        className="h-8 w-10 rounded bg-transparent text-center tabular-nums"
      />
      <IconButton
        label={t("common.more")}
        icon={<Plus size={14} aria-hidden />}
        disabled={value >= most}
        onClick={() => change(value + 1)}
      />
    </div>
  );
}
