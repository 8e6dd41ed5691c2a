import type { ReactNode } from "react";
import { classes } from "./classes";
import { Tip } from "./Tip";

interface Bar {
  /** Shown below the bar if there is room. */
  label: string;
  value: number;
  /** Describes the bar in one line, for screen readers and for the bar's tooltip. */
  text: string;
  /** Further details, shown below that line. */
  details?: ReactNode;
}

interface Props {
  label: string;
  bars: Bar[];
  /** Gives the chart its height. */
  className?: string;
}

/** Returns which bars get a label: all of them if there are few, else every n-th and the last. */
export function labelled(count: number): number[] {
  const all = Array.from({ length: count }, (_, index) => index);
  const step = count <= 16 ? 1 : Math.ceil(count / 8);
  return all.filter((index) => index % step === 0 || index === count - 1);
}

export function BarChart({ label, bars, className }: Props) {
  const most = Math.max(1, ...bars.map((bar) => bar.value));
  const labels = labelled(bars.length);
  // The last two labels may be closer together than the others. If so, move them apart.
  const [beforeLast = 0, last = 0] = labels.slice(-2);
  const close = last - beforeLast < (labels[1] ?? 0);
  const lean = (index: number) =>
    !close || index < beforeLast
      ? "justify-center"
      : index === last
        ? "justify-start pl-0.75"
        : "justify-end pr-0.75";
  return (
    <ul aria-label={label} className={classes("flex", className)}>
      {bars.map(({ label, value, text, details }, index) => (
        <li key={index} aria-label={text} className="flex min-w-0 flex-1 flex-col">
          <Tip
            tip={
              <>
                <div className="tabular-nums">{text}</div>
                {details}
              </>
            }
            className="group flex min-h-0 flex-1 items-end justify-center border-b border-line px-[8%]"
          >
            <div
              className={classes(
                "w-full max-w-10 rounded-t-sm transition-[height]",
                value > 0 ? "bg-accent/70 group-hover:bg-accent" : "bg-line group-hover:bg-line-strong",
              )}
              style={{ height: `${Math.max(2, (100 * value) / most)}%` }}
            />
          </Tip>
          <div
            aria-hidden
            className={classes("mt-1.5 flex h-4.5 text-xs text-ink-faint tabular-nums", lean(index))}
          >
            {labels.includes(index) && <span className="whitespace-nowrap">{label}</span>}
          </div>
        </li>
      ))}
    </ul>
  );
}
