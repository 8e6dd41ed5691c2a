import { useSyncExternalStore } from "react";

/** Returns whether a CSS media query matches. Renders the component again when that changes. */
export function useMedia(query: string): boolean {
  const watch = (changed: () => void) => {
    const list = window.matchMedia(query);
    list.addEventListener("change", changed);
    return () => list.removeEventListener("change", changed);
  };
  return useSyncExternalStore(watch, () => window.matchMedia(query).matches);
}
