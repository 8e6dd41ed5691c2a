import { useSyncExternalStore } from "react";

interface Watchable<Value> {
  get(): Value;
  /** Calls `changed` after every change, until the returned function is called. */
  watch(changed: () => void): () => void;
}

/** A value outside React that views can watch. Replaced whole, never changed in place. */
export class Watched<Value> implements Watchable<Value> {
  private readonly watchers = new Set<() => void>();

  constructor(private value: Value) {}

  get = () => this.value;

  set = (value: Value) => {
    this.value = value;
    this.watchers.forEach((changed) => changed());
  };

  watch = (changed: () => void) => {
    this.watchers.add(changed);
    return () => void this.watchers.delete(changed);
  };
}

/** Resolves at the next change of the value. */
export const nextChange = ({ watch }: Watchable<unknown>) =>
  new Promise<void>((resolve) => {
    const unwatch = watch(() => {
      unwatch();
      resolve();
    });
  });

/**
 * Calls `look` when the window gets the focus, appears or disappears, until the returned function is called.
 */
export function watchAttention(look: () => void): () => void {
  window.addEventListener("focus", look);
  document.addEventListener("visibilitychange", look);
  return () => {
    window.removeEventListener("focus", look);
    document.removeEventListener("visibilitychange", look);
  };
}

/**
 * Keeps something running while `wanted` returns true. `start` starts it and returns the function that stops
 * it. `watch` reports when `wanted` has to be called again.
 */
export function runWhile(
  wanted: () => boolean,
  watch: Watchable<unknown>["watch"],
  start: () => () => void,
): () => void {
  let stop: (() => void) | null = null;
  const end = () => {
    stop?.();
    stop = null;
  };
  const follow = () => {
    if (wanted()) stop ??= start();
    else end();
  };
  follow();
  const unwatch = watch(follow);
  return () => {
    unwatch();
    end();
  };
}

/** Increases whenever any `StoredText` changes. Views watch this if they show several stored texts. */
export const storedTexts = new Watched(0);

/** A text in the page's local storage. Its value is `fallback` while nothing is stored. */
export class StoredText implements Watchable<string> {
  constructor(
    private readonly key: string,
    private readonly fallback: string,
  ) {}

  get = () => localStorage.getItem(this.key) ?? this.fallback;

  /** Null removes the stored text. */
  set = (value: string | null) => {
    if (value === null) localStorage.removeItem(this.key);
    else localStorage.setItem(this.key, value);
    storedTexts.set(storedTexts.get() + 1);
  };

  watch = storedTexts.watch;
}

export const useWatched = <Value>(watched: Watchable<Value>) =>
  useSyncExternalStore(watched.watch, watched.get);
