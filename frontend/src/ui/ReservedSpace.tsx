import { type ReactNode, useEffect, useRef } from "react";
import { t } from "../i18n";

interface Props {
  /** The name under which the content's last height is stored. */
  heightKey: string;
  /** The height to reserve while no height is stored yet. The default is the height of an empty list. */
  firstHeight?: number;
  /**
   * Whether the children only replace the usual content for a while, as an error message does. If so, their
   * height isn't stored.
   */
  temporary?: boolean;
  /** Shown while the content is loading. The default is a placeholder of grey lines. */
  outline?: ReactNode;
  children: ReactNode | undefined;
}

/** The height of an empty list. */
const emptyHeight = 184;

/** While content is loading, reserves its last known height, so that nothing below it jumps. */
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
