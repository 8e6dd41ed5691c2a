import { type ReactNode, useEffect, useRef } from "react";
import { t } from "../i18n";
import { classes } from "./classes";

export interface HeldPlace {
  /** Under this name the height is remembered. */
  name: string;
  /** About how high the content is, in pixels, for who has never seen it. */
  height: number;
  /** Drawn meanwhile in place of lines. */
  outline?: ReactNode;
}

interface Props extends HeldPlace {
  /** Undefined while it is being read. */
  children: ReactNode | undefined;
}

const widths = ["w-1/3", "w-4/5", "w-3/5", "w-2/3"];

/** Keeps the place of what is still being read, as high as it was the last time: nothing below has to jump. */
export function Held({ name, height, outline, children }: Props) {
  const key = `korvel.height.${name}`;
  const content = useRef<HTMLDivElement>(null);
  const ready = children !== undefined;
  useEffect(() => {
    if (!ready) return;
    const observer = new ResizeObserver(() => {
      if (content.current) localStorage.setItem(key, String(content.current.offsetHeight));
    });
    observer.observe(content.current!);
    return () => observer.disconnect();
  }, [key, ready]);
  if (ready)
    return (
      <div ref={content} className="flex flex-1 flex-col">
        {children}
      </div>
    );
  return (
    <div
      role="status"
      aria-label={t("common.loading")}
      className="flex flex-1 flex-col"
      style={{ minHeight: Number(localStorage.getItem(key)) || height }}
    >
      {outline ?? (
        <div className="flex flex-1 animate-late flex-col justify-around">
          {Array.from({ length: Math.ceil(height / 48) }, (_, line) => (
            <div
              key={line}
              className={classes(
                "h-4 shrink-0 animate-pulse rounded-md bg-sunken",
                widths[line % widths.length],
              )}
            />
          ))}
        </div>
      )}
    </div>
  );
}
