import { type ReactNode, useEffect, useRef } from "react";
import { t } from "../i18n";

interface Props {
  /** The key under which the height is stored. */
  heightKey: string;
  /** The height to reserve as long as none is stored. The default suits a list that is often empty. */
  firstHeight?: number;
  /**
   * The children only replace the usual content for a while, as an error message does. Their height isn't
   * stored.
   */
  temporary?: boolean;
  /** Shown while there are no children, instead of grey lines. */
  outline?: ReactNode;
  children: ReactNode | undefined;
}

/** The height of an empty list. */
const emptyHeight = 184;

/** Reserves the last known height for content that is still being read, so that nothing below jumps. */
export function ReservedSpace({ heightKey, firstHeight = emptyHeight, temporary, outline, children }: Props) {
  const place = useRef<HTMLDivElement>(null);
  const storageKey = `korvel.height.${heightKey}`;
  const nothing = children === undefined;
  const holds = nothing || temporary;
  const height = Number(localStorage.getItem(storageKey) ?? (nothing ? firstHeight : 0));
  useEffect(() => {
    if (!holds) localStorage.setItem(storageKey, String(place.current!.offsetHeight));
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
