import { StoredText, useWatched } from "../watched";

type ThemeMode = "light" | "dark" | "system";

const stored = new StoredText("theme-mode", "system");
const systemIsDark = window.matchMedia("(prefers-color-scheme: dark)");

const asMode = (text: string): ThemeMode => (text === "light" || text === "dark" ? text : "system");

export const useThemeMode = () => asMode(useWatched(stored));

/** Applies the chosen theme or the system's, and follows later changes, also from other windows. */
export function startTheme() {
  applyTheme();
  systemIsDark.addEventListener("change", applyTheme);
  window.addEventListener("storage", applyTheme);
}

export function chooseTheme(mode: ThemeMode) {
  stored.set(mode);
  applyTheme();
}

function applyTheme() {
  const mode = asMode(stored.get());
  const dark = mode === "dark" || (mode === "system" && systemIsDark.matches);
  const page = document.documentElement;
  page.classList.toggle("dark", dark);
  // Write the background colour into a `meta` element, where the native side reads it for the window.
  const canvas = getComputedStyle(page).getPropertyValue("--canvas");
  document.querySelector("meta[name=theme-color]")?.setAttribute("content", canvas);
}
