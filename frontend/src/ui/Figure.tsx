import type { ReactNode } from "react";
import { classes } from "./classes";

interface Props {
  name: string;
  value: string;
  /** Stands behind the value, smaller. */
  unit?: string;
  /** Set where the figure is what the card is about. */
  large?: boolean;
  /** One quiet line below. */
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
