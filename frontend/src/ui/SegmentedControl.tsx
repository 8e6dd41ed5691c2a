import type { KeyboardEvent, ReactNode } from "react";
import { classes } from "./classes";

interface Props<Value extends string> {
  label: string;
  value: Value;
  options: { value: Value; label: string; icon?: ReactNode; tip?: string }[];
  onChange: (value: Value) => void;
  /** Shows only the icons. Screen readers still read the labels, and tooltips show them. */
  iconsOnly?: boolean;
}

const steps: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/** A choice between a few options that are all visible. */
export function SegmentedControl<Value extends string>({
  label,
  value,
  options,
  onChange,
  iconsOnly,
}: Props<Value>) {
  const chosen = Math.max(
    0,
    options.findIndex((option) => option.value === value),
  );
  /**
   * Selects an option with the arrow keys, as in any radio group. The Tab key stops only once in the group.
   */
  const walk = (event: KeyboardEvent<HTMLDivElement>) => {
    const step = steps[event.key];
    if (!step) return;
    event.preventDefault();
    const next = (chosen + step + options.length) % options.length;
    event.currentTarget.querySelectorAll("button")[next]!.focus();
    onChange(options[next]!.value);
  };
  return (
    <div
      role="radiogroup"
      onKeyDown={walk}
      aria-label={label}
      className="inline-flex max-w-full flex-wrap gap-0.5 rounded-lg bg-sunken p-0.5"
    >
      {options.map((option, index) => (
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          tabIndex={index === chosen ? 0 : -1}
          aria-label={iconsOnly ? option.label : undefined}
          title={iconsOnly ? option.label : option.tip}
          onClick={() => onChange(option.value)}
          className={classes(
            "flex h-7 max-w-full items-center gap-1.5 rounded-md px-2.5 text-sm transition-colors",
            option.value === value
              ? "bg-surface font-medium text-ink shadow-card dark:bg-line-strong"
              : "text-ink-soft hover:text-ink",
          )}
        >
          {option.icon}
          {!iconsOnly && <span className="truncate">{option.label}</span>}
        </button>
      ))}
    </div>
  );
}
