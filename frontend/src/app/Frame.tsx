import { LayoutDashboard, Monitor, Moon, Sun } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../i18n";
import mark from "../images/logo-mark.svg";
import { SegmentedControl } from "../ui/SegmentedControl";
import { chooseTheme, useThemeMode } from "./theme";

/** The side bar and the room for the view. Below 900 pixels the side bar shows icons only. */
export function Frame({ children }: { children: ReactNode }) {
  return (
    <div className="flex h-full">
      <aside className="flex w-16 shrink-0 flex-col border-r border-line px-3 py-4 min-[900px]:w-54">
        <div className="mb-6 flex items-center gap-2.5 px-1.5">
          <img src={mark} alt="" className="size-7" />
          <span className="hidden font-brand text-xl font-bold tracking-tight min-[900px]:inline">
            Korvel
          </span>
        </div>
        <nav aria-label={t("nav.main")} className="flex flex-col gap-0.5">
          <button
            type="button"
            aria-current="page"
            title={t("nav.overview")}
            className="flex h-9 items-center gap-2.5 rounded-lg bg-accent-soft px-3 font-medium text-accent"
          >
            <LayoutDashboard size={16} aria-hidden className="shrink-0" />
            <span className="hidden min-[900px]:inline">{t("nav.overview")}</span>
          </button>
        </nav>
      </aside>
      <main className="min-w-0 flex-1 overflow-y-auto">
        <div className="mx-auto max-w-4xl px-8 py-7">{children}</div>
      </main>
    </div>
  );
}

export function ThemeChoice() {
  return (
    <SegmentedControl
      label={t("theme.label")}
      value={useThemeMode()}
      onChange={chooseTheme}
      iconsOnly
      options={[
        { value: "light", label: t("theme.light"), icon: <Sun size={15} aria-hidden /> },
        { value: "dark", label: t("theme.dark"), icon: <Moon size={15} aria-hidden /> },
        { value: "system", label: t("theme.system"), icon: <Monitor size={15} aria-hidden /> },
      ]}
    />
  );
}
