import type { ErrorInfo, ReactNode } from "react";
import { report } from "../account/reporter";
import { t } from "../i18n";
import mark from "../images/logo-mark.svg";
import { Boundary } from "../ui/Boundary";
import { Button } from "../ui/Button";

const longestDetail = 4_000;

/** Reports an error that a component has thrown while React was rendering it. */
export function reportRenderError(error: unknown, { componentStack }: ErrorInfo) {
  const { message, stack } = error instanceof Error ? error : new Error(String(error));
  report({ kind: "render", message, detail: `${stack}\n${componentStack}`.slice(0, longestDetail) });
}

/** If its children can't be rendered, shows a message with a button that reloads the page. */
export const ErrorBoundary = ({ children }: { children: ReactNode }) => (
  <Boundary
    instead={
      <FullWindow title={t("error.boundary.title")} text={t("error.boundary.desc")}>
        <Button look="primary" onClick={() => window.location.reload()}>
          {t("error.boundary.reload")}
        </Button>
      </FullWindow>
    }
  >
    {children}
  </Boundary>
);

interface FullWindowProps {
  title: string;
  text: ReactNode;
  /** Buttons for what the user can do. */
  children: ReactNode;
}

/** A message that fills the whole window. */
export function FullWindow({ title, text, children }: FullWindowProps) {
  return (
    <main className="flex h-full flex-col items-center justify-center gap-2 px-8 text-center">
      <img src={mark} alt="" className="mb-4 size-14" />
      <h1 className="text-xl">{title}</h1>
      <div className="max-w-md text-ink-soft">{text}</div>
      <div className="mt-5 flex flex-wrap justify-center gap-2">{children}</div>
    </main>
  );
}
