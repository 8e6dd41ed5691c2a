import { CircleAlert, RotateCw } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../i18n";
import { Button } from "./Button";
import { Spinner } from "./Spinner";

/** Shown in place of content that is still being read. */
export function Loading({ text = t("common.loading") }: { text?: string }) {
  return (
    <div role="status" className="flex animate-late items-center justify-center gap-2 py-10 text-ink-faint">
      <Spinner />
      {text}
    </div>
  );
}

interface EmptyProps {
  icon: ReactNode;
  title: string;
  /** A button for the best next step. */
  action?: ReactNode;
  children?: ReactNode;
}

/** Shown in place of a list that is still empty, with what the user can do about it. */
export function Empty({ icon, title, action, children }: EmptyProps) {
  return (
    <div className="flex flex-col items-center gap-1 py-10 text-center">
      <div className="mb-2 grid size-11 place-items-center rounded-full bg-sunken text-ink-faint">{icon}</div>
      <h3>{title}</h3>
      <div className="max-w-sm text-ink-soft">{children}</div>
      {action && <div className="mt-3">{action}</div>}
    </div>
  );
}

interface FailedProps {
  title: string;
  /** Says what went wrong. Shown below the title. */
  reason?: string;
  onRetry?: () => void;
  /** More buttons, shown after the retry button. */
  children?: ReactNode;
}

export function Failed({ title, reason, onRetry, children }: FailedProps) {
  return (
    <div role="alert" className="flex flex-col items-center gap-1 py-10 text-center">
      <div className="mb-2 grid size-11 place-items-center rounded-full bg-danger-soft text-danger">
        <CircleAlert size={20} aria-hidden />
      </div>
      <h3>{title}</h3>
      {reason && <p className="max-w-md text-ink-soft">{reason}</p>}
      <div className="mt-3 flex gap-2 empty:hidden">
        {onRetry && (
          <Button icon={<RotateCw size={14} aria-hidden />} onClick={onRetry}>
            {t("common.retry")}
          </Button>
        )}
        {children}
      </div>
    </div>
  );
}
