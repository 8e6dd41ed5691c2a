import { type ReactNode, useEffect, useRef } from "react";
import { t } from "../i18n";

interface Props {
  /** Under this name the height is remembered. */
  name: string;
  /** How high it is for most at a first look, unless it is a list without entries. */
  firstHeight?: number;
  /** What stands there now is not what will stand there. */
  makeshift?: boolean;
  /** Drawn in place of lines while there is nothing to show. */
  outline?: ReactNode;
  children: ReactNode | undefined;
}

/** Of a list without entries. */
const emptyHeight = 184;

/** Keeps the place of what is still being read, as high as it was the last time: nothing below has to jump. */
export function Held({ name, firstHeight = emptyHeight, makeshift, outline, children }: Props) {
  const place = useRef<HTMLDivElement>(null);
  const key = `korvel.height.${name}`;
  const nothing = children === undefined;
  const holds = nothing || makeshift;
  const height = Number(localStorage.getItem(key) ?? (nothing ? firstHeight : 0));
  useEffect(() => {
    if (!holds) localStorage.setItem(key, String(place.current!.offsetHeight));
  });
  return (
    <div ref={place} className="flex flex-1 flex-col" style={{ minHeight: holds ? height : undefined }}>
      {children ?? outline ?? <Lines count={Math.ceil(height / 50)} />}
    </div>
  );
}

const Lines = ({ count }: { count: number }) => (
  <div
    role="status"
    aria-label={t("common.loading")}
    className="flex flex-1 animate-late flex-col justify-around"
  >
    {Array.from({ length: count }, (_, line) => (
      <div key={line} className="h-4 animate-pulse rounded-md bg-sunken odd:w-4/5 even:w-3/5" />
    ))}
  </div>
);
