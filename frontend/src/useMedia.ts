import { useSyncExternalStore } from "react";

/** Whether a media query of the style sheets holds now. */
export function useMedia(query: string): boolean {
  const watch = (changed: () => void) => {
    const list = window.matchMedia(query);
    list.addEventListener("change", changed);
    return () => list.removeEventListener("change", changed);
  };
  return useSyncExternalStore(watch, () => window.matchMedia(query).matches);
}
