import { useSyncExternalStore } from "react";

export type ThemeMode = "light" | "dark" | "system";

const key = "theme-mode";
const systemIsDark = window.matchMedia("(prefers-color-scheme: dark)");
const watchers = new Set<() => void>();

export function themeMode(): ThemeMode {
  const stored = localStorage.getItem(key);
  return stored === "light" || stored === "dark" ? stored : "system";
}

/** Shows the stored choice, now and whenever the system's own changes. */
export function startTheme() {
  applyTheme();
  systemIsDark.addEventListener("change", applyTheme);
}

export function chooseTheme(mode: ThemeMode) {
  localStorage.setItem(key, mode);
  applyTheme();
  watchers.forEach((changed) => changed());
}

export function useThemeMode(): ThemeMode {
  return useSyncExternalStore((changed) => {
    watchers.add(changed);
    return () => watchers.delete(changed);
  }, themeMode);
}

function applyTheme() {
  const mode = themeMode();
  const dark = mode === "dark" || (mode === "system" && systemIsDark.matches);
  document.documentElement.classList.toggle("dark", dark);
}
