import { ArrowLeft } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../i18n";
import { IconButton } from "./Button";

interface Props {
  title: string;
  /** One sentence about what the user can do here. */
  intro?: ReactNode;
  actions?: ReactNode;
  /** Called by the back button, which is only shown if this is set. */
  onBack?: () => void;
  children: ReactNode;
}

/** The layout of every view: a title with its buttons, and cards below. */
export function Page({ title, intro, actions, onBack, children }: Props) {
  return (
    <>
      <header className="mb-6 flex min-h-9 flex-wrap items-start gap-x-4 gap-y-3">
        {onBack && (
          <IconButton
            className="-mr-2 -ml-2"
            label={t("common.back")}
            icon={<ArrowLeft size={18} aria-hidden />}
            onClick={onBack}
          />
        )}
        <div className="min-w-0 flex-1 basis-20">
          <h1 className="text-xl">{title}</h1>
          {intro && <div className="mt-0.5 text-ink-soft">{intro}</div>}
        </div>
        {actions && <div className="flex shrink-0 items-center gap-2">{actions}</div>}
      </header>
      <div className="flex flex-col gap-4">{children}</div>
    </>
  );
}
