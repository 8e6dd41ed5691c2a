import type { ReactNode } from "react";
import { classes } from "./classes";

interface Props {
  title?: ReactNode;
  /** Shown to the right of the title, for example a button or a badge. */
  action?: ReactNode;
  className?: string;
  children: ReactNode;
}

export function Card({ title, action, className, children }: Props) {
  return (
    <section className={classes("rounded-xl border border-line bg-surface p-5 shadow-card", className)}>
      {(title || action) && (
        <header className="mb-4 flex min-h-8 items-center justify-between gap-4">
          <h2 className="text-lg">{title}</h2>
          {action}
        </header>
      )}
      {children}
    </section>
  );
}
