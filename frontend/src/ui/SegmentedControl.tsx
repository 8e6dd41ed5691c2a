import type { ReactNode } from "react";
import { classes } from "./classes";

interface Props<Value extends string> {
  label: string;
  value: Value;
  options: { value: Value; label: string; icon?: ReactNode; tip?: string }[];
  onChange: (value: Value) => void;
  /** Only the icons show; the labels stay for screen readers and as tips. */
  iconsOnly?: boolean;
}

/** A choice of one among a few that are all worth seeing. */
export function SegmentedControl<Value extends string>({
  label,
  value,
  options,
  onChange,
  iconsOnly,
}: Props<Value>) {
  return (
    <div
      role="radiogroup"
      aria-label={label}
      className="inline-flex flex-wrap gap-0.5 rounded-lg bg-sunken p-0.5"
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          aria-label={iconsOnly ? option.label : undefined}
          title={iconsOnly ? option.label : option.tip}
          onClick={() => onChange(option.value)}
          className={classes(
            "flex h-7 items-center gap-1.5 rounded-md px-2.5 text-sm transition-colors",
            option.value === value
              ? "bg-surface font-medium text-ink shadow-card dark:bg-line-strong"
              : "text-ink-soft hover:text-ink",
          )}
        >
          {option.icon}
          {!iconsOnly && option.label}
        </button>
      ))}
    </div>
  );
}
