import { type ComponentProps, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { classes } from "./classes";

interface Props extends ComponentProps<"div"> {
  /** Shown while the pointer or the focus is on the children. */
  tip: ReactNode;
}

/** Shows a tooltip with details for which there is no room in the page. */
export function Tip({ tip, className, children, ...rest }: Props) {
  const [open, setOpen] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (box.current) placeOver(box.current.parentElement!, box.current);
  });
  const show = () => setOpen(true);
  const hide = () => setOpen(false);
  return (
    <div
      {...rest}
      className={classes("outline-offset-2", className)}
      onPointerEnter={show}
      onPointerLeave={hide}
      onFocus={show}
      onBlur={hide}
    >
      {children}
      {open && (
        <div
          ref={box}
          role="tooltip"
          className="pointer-events-none fixed top-0 left-0 z-30 max-w-88 rounded-lg border border-line bg-surface px-3 py-2 text-left text-sm font-normal text-ink shadow-float"
        >
          {tip}
        </div>
      )}
    </div>
  );
}

const edge = 8;

/** Places the box above the anchor, centred, or below if there is no room. Keeps it inside the window. */
function placeOver(anchor: HTMLElement, box: HTMLElement) {
  const { left, width, top, bottom } = anchor.getBoundingClientRect();
  const { offsetWidth, offsetHeight } = box;
  const rightmost = window.innerWidth - offsetWidth - edge;
  const above = top - offsetHeight - edge;
  box.style.left = `${Math.max(edge, Math.min(left + (width - offsetWidth) / 2, rightmost))}px`;
  box.style.top = `${above < edge ? bottom + edge : above}px`;
}
