import { classes } from "./classes";

/** A bar that shows how much is done, from 0 to 100 percent. */
export function Progress({ label, percent }: { label: string; percent: number }) {
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={Math.round(percent)}
      className="h-1.5 overflow-hidden rounded-full bg-sunken"
    >
      <div className="h-full rounded-full bg-accent transition-[width]" style={{ width: `${percent}%` }} />
    </div>
  );
}

const low = 20;
const nearlyGone = 5;

/** A bar that shows how much is left, from 100 to 0 percent. */
export function Remaining({ label, percent }: { label: string; percent: number }) {
  const tone = percent <= nearlyGone ? "bg-danger" : percent <= low ? "bg-warn" : "bg-accent";
  return (
    <div
      role="meter"
      aria-label={label}
      aria-valuenow={Math.round(percent)}
      className="h-1.5 overflow-hidden rounded-full bg-sunken"
    >
      {/* Keep the bar visible while anything is left. */}
      <div
        className={classes("h-full rounded-full transition-[width]", tone, percent > 0 && "min-w-1.5")}
        style={{ width: `${percent}%` }}
      />
    </div>
  );
}
