import { useEffect, useRef } from "react";

interface Props {
  /** How far below the visible part of the page it may be, in pixels. */
  distance: number;
  onReach: () => void;
}

/** Stands below a list that goes on, and tells once that the user has nearly scrolled to it. */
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
      // The window itself doesn't scroll.
      { root: element.closest("main"), rootMargin: `${distance}px` },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [distance]);
  return <div ref={marker} className="h-px" />;
}
