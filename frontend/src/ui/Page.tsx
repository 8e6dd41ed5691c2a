import type { ReactNode } from "react";

interface Props {
  title: string;
  /** One sentence on what can be done here. */
  intro?: ReactNode;
  actions?: ReactNode;
  children: ReactNode;
}

/** The head that every view has, and its cards below. */
export function Page({ title, intro, actions, children }: Props) {
  return (
    <>
      <header className="mb-6 flex min-h-9 items-start justify-between gap-4">
        <div className="min-w-0">
          <h1 className="text-xl">{title}</h1>
          {intro && <div className="mt-0.5 text-ink-soft">{intro}</div>}
        </div>
        {actions && <div className="flex shrink-0 items-center gap-2">{actions}</div>}
      </header>
      <div className="flex flex-col gap-4">{children}</div>
    </>
  );
}
