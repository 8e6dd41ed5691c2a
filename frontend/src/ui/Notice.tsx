import { CircleAlert, CircleCheck, Info, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { classes } from "./classes";

export type Tone = "neutral" | "accent" | "warn" | "danger";

const tones = {
  neutral: { look: "bg-sunken text-ink-soft", Icon: Info },
  accent: { look: "bg-accent-soft text-accent", Icon: CircleCheck },
  warn: { look: "bg-warn-soft text-warn", Icon: TriangleAlert },
  danger: { look: "bg-danger-soft text-danger", Icon: CircleAlert },
};

interface NoticeProps {
  tone?: Tone;
  action?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** A message that stays in its place in the page. For a short-lived message, use `toast`. */
export function Notice({ tone = "neutral", action, className, children }: NoticeProps) {
  const { look, Icon } = tones[tone];
  return (
    <div
      // Don't use the role "status". When a dialog opens, screen readers read out its text, but leave out
      // elements with that role.
      {...(tone === "danger" ? { role: "alert" } : { "aria-live": "polite" })}
      className={classes("flex items-start gap-2.5 rounded-lg px-3.5 py-2.5", look, className)}
    >
      <Icon size={16} aria-hidden className="mt-0.75 shrink-0" />
      <div className="min-w-0 flex-1">{children}</div>
      {action && <div className="-my-1 shrink-0">{action}</div>}
    </div>
  );
}

export function Badge({ tone = "neutral", children }: { tone?: Tone; children: ReactNode }) {
  return (
    <span
      className={classes(
        "inline-flex h-5 shrink-0 items-center rounded-full px-2 text-xs font-medium whitespace-nowrap",
        tones[tone].look,
      )}
    >
      {children}
    </span>
  );
}
