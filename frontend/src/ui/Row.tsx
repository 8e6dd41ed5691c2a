import type { ReactNode } from "react";

interface Props {
  label: ReactNode;
  /** A line of fainter text below the label. */
  hint?: ReactNode;
  /** Buttons, shown at the right. */
  children?: ReactNode;
}

export function Row({ label, hint, children }: Props) {
  return (
    <div className="flex min-h-9 items-center justify-between gap-4 py-1.5">
      <div className="min-w-0">
        <div className="truncate">{label}</div>
        {hint && <div className="text-sm text-ink-faint">{hint}</div>}
      </div>
      {children && <div className="flex shrink-0 items-center gap-2">{children}</div>}
    </div>
  );
}
