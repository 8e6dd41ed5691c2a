import { useEffect, useRef } from "react";

interface Props {
  /** How far below the visible part of the page the list's end may be, in pixels. */
  distance: number;
  onReach: () => void;
}

/**
 * Place this below a list that can load more items. Calls `onReach` once, when the user has nearly scrolled
 * to the end of the list.
 */
export function NearEnd({ distance, onReach }: Props) {
  const marker = useRef<HTMLDivElement>(null);
  const latest = useRef(onReach);
  latest.current = onReach;
  useEffect(() => {
    const element = marker.current!;
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (!entry!.isIntersecting) return;
        observer.disconnect();
        latest.current();
      },
      // The page scrolls inside `main`, not in the window.
      { root: element.closest("main"), rootMargin: `${distance}px` },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [distance]);
  return <div ref={marker} className="h-px" />;
}
