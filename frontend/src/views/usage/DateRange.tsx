import { ChevronLeft, ChevronRight, X } from "lucide-react";
import { useRef, useState } from "react";
import { dateText, day } from "../../format";
import { t } from "../../i18n";
import { IconButton } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { useDismissal } from "../../ui/dismissal";
import { calendarOf, monthAfter, pick, type Picked } from "./dates";

interface Props {
  picked: Picked;
  onChange: (picked: Picked) => void;
}

/** Two fields for the first and the last date, and the calendar for choosing them. */
export function DateRange({ picked, onChange }: Props) {
  const { from, to, picking } = picked;
  const thisMonth = dateText(new Date()).slice(0, 7);
  const [month, setMonth] = useState(to.slice(0, 7) || thisMonth);
  const root = useRef<HTMLDivElement>(null);
  useDismissal(root, picking !== null, () => onChange({ ...picked, picking: null }));

  const field = (end: "from" | "to", name: string, placeholder: string) => (
    <button
      type="button"
      aria-expanded={picking === end}
      onClick={() => onChange({ ...picked, picking: end })}
      className={classes(
        "flex h-8 items-center gap-2 rounded-md px-2.5 tabular-nums transition-colors",
        picking === end ? "bg-accent-soft text-accent" : "hover:bg-sunken",
      )}
    >
      <span className="text-sm text-ink-faint">{name}</span>
      {picked[end].replaceAll("-", "/") || <span className="text-ink-faint">{placeholder}</span>}
    </button>
  );
  const clear = () => {
    setMonth(thisMonth);
    onChange({ from: "", to: "", picking: "from" });
  };

  return (
    <div
      ref={root}
      className="relative flex items-center gap-0.5 rounded-lg border border-line-strong bg-surface p-0.5"
    >
      {field("from", t("usage.startDate"), t("usage.startPlaceholder"))}
      <span aria-hidden className="text-ink-faint">
        –
      </span>
      {field("to", t("usage.endDate"), t("usage.endPlaceholder"))}
      {(from || to) && (
        <IconButton label={t("usage.clearDates")} icon={<X size={14} aria-hidden />} onClick={clear} />
      )}
      {picking && (
        <div className="absolute top-full right-0 z-20 mt-1.5 w-74 rounded-xl border border-line bg-surface p-3 shadow-float">
          <Calendar
            month={month}
            onMonth={setMonth}
            picked={picked}
            onPick={(date) => onChange(pick(picked, date))}
          />
        </div>
      )}
    </div>
  );
}

interface CalendarProps {
  /** Year and month, like "2026-07". */
  month: string;
  onMonth: (month: string) => void;
  picked: Picked;
  onPick: (date: string) => void;
}

function Calendar({ month, onMonth, picked: { from, to }, onPick }: CalendarProps) {
  const today = dateText(new Date());
  const title = new Date(`${month}-01T00:00`).toLocaleDateString("zh-CN", { year: "numeric", month: "long" });
  return (
    <>
      <div className="mb-1 flex items-center justify-between">
        <IconButton
          label={t("usage.previousMonth")}
          icon={<ChevronLeft size={16} aria-hidden />}
          onClick={() => onMonth(monthAfter(month, -1))}
        />
        <h3 aria-live="polite">{title}</h3>
        <IconButton
          label={t("usage.nextMonth")}
          icon={<ChevronRight size={16} aria-hidden />}
          onClick={() => onMonth(monthAfter(month, 1))}
        />
      </div>
      <div className="grid grid-cols-7 gap-y-0.5 text-center text-sm tabular-nums">
        {[...t("usage.weekdays")].map((name) => (
          <div key={name} aria-hidden className="py-1 text-ink-faint">
            {name}
          </div>
        ))}
        {calendarOf(month).map((date) => {
          const end = date === from || date === to;
          const within = from <= date && date <= to && from !== to;
          return (
            <div
              key={date}
              className={classes(
                from && within && "bg-accent-soft",
                date === from && "rounded-l-lg",
                date === to && "rounded-r-lg",
              )}
            >
              <button
                type="button"
                aria-label={day(`${date}T00:00`)}
                aria-pressed={end}
                aria-current={date === today ? "date" : undefined}
                onClick={() => onPick(date)}
                className={classes(
                  "h-8 w-full rounded-lg",
                  end ? "bg-accent font-medium text-on-accent" : "hover:bg-sunken",
                  !end && !date.startsWith(month) && "text-ink-faint/60",
                  date === today && "inset-ring inset-ring-accent",
                )}
              >
                {Number(date.slice(8))}
              </button>
            </div>
          );
        })}
      </div>
    </>
  );
}
