import { useEffect, useRef } from "react";

interface Props {
  /** `onReach` is called when the list's end is this close to the visible part of the page, in pixels. */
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
      // The page scrolls inside `main`, so the observer must watch that element instead of the window.
      { root: element.closest("main"), rootMargin: `${distance}px` },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [distance]);
  return <div ref={marker} className="h-px" />;
}
