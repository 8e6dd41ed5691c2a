import type { ReactNode } from "react";
import { classes } from "./classes";

interface Props {
  name: string;
  value: string;
  /** Shown after the value, in smaller text. */
  unit?: string;
  /** The figure is the main thing in its card. */
  large?: boolean;
  /** A line of fainter text below the value. */
  note?: ReactNode;
}

/** A number with its name, inside a `<dl>`. */
export const Figure = ({ name, value, unit, large, note }: Props) => (
  <div>
    <dt className="text-sm text-ink-faint">{name}</dt>
    <dd className={classes("font-medium tabular-nums", large ? "text-2xl" : "text-lg")}>
      {value}
      {unit && <span className="text-base font-normal"> {unit}</span>}
    </dd>
    {note && <dd className="text-sm text-ink-faint tabular-nums">{note}</dd>}
  </div>
);
