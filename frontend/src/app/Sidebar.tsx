import type { ReactNode } from "react";
import { useWorkspace } from "../account/overview";
import { useWindowPeak } from "../catalog/windows";
import { count } from "../format";
import { t } from "../i18n";
import mark from "../images/logo-mark.svg";
import { openView, place, type ViewKey } from "../navigation";
import { entries, openTile } from "../navigation/entries";
import type { Tile } from "../navigation/tiles";
import { useTiles } from "../navigation/useTiles";
import { PetSwitch } from "../pet/PetSwitch";
import { ServiceSwitch } from "../service/ServiceSwitch";
import { classes } from "../ui/classes";
import { useMedia } from "../useMedia";
import { useWatched } from "../watched";
import { standby } from "../zelvo/standby";
import { AccountMenu } from "./AccountMenu";

/** The side bar. Shows only icons if the window is narrower than 900 pixels. */
export function Sidebar() {
  const { view } = useWatched(place);
  const { personal, mayManageBilling } = useWorkspace();
  const [{ common }] = useTiles();
  const main: ViewKey[] = mayManageBilling ? ["overview", "billing", "usage"] : ["overview", "usage"];
  const inCommon = (common as string[]).includes(view);
  const inLab = view === "lab" || (view in entries && view !== "zelvo" && !main.includes(view) && !inCommon);

  return (
    <aside className="flex w-16 shrink-0 flex-col border-r border-line px-3 py-4 min-[900px]:w-56">
      <div className="mb-5 flex items-center gap-2.5 px-1.5">
        <img src={mark} alt="" className="size-7" />
        <div className="hidden font-brand text-xl font-bold tracking-tight min-[900px]:inline">Korvel</div>
      </div>
      <nav
        aria-label={t("nav.main")}
        className="-mx-1 flex min-h-0 flex-1 flex-col gap-0.5 overflow-y-auto px-1"
      >
        {main
          .filter((key) => key in entries)
          .map((key) => (
            <Entry
              key={key}
              entry={key}
              here={view === key}
              onClick={() => openView(key, key === "billing" ? (personal ? "plans" : "recharge") : null)}
            />
          ))}
        <hr className="mx-3 my-2 border-line" />
        {common.map((tile) => (
          <Entry key={tile} entry={tile} here={view === tile} onClick={() => openTile(tile)} />
        ))}
        <Entry entry="lab" here={inLab} note={<WindowPeak />} onClick={() => openView("lab")} />
      </nav>
      <div className="mt-2 mb-1 flex flex-col">
        <Entry
          entry="zelvo"
          here={view === "zelvo"}
          note={<PhoneTasks />}
          onClick={() => openView("zelvo")}
        />
      </div>
      <PetSwitch />
      <ServiceSwitch />
      <AccountMenu />
    </aside>
  );
}

interface EntryProps {
  entry: Tile;
  here: boolean;
  /** Shown after the name. Must hide itself while the side bar shows only icons. */
  note?: ReactNode;
  onClick: () => void;
}

function Entry({ entry, here, note, onClick }: EntryProps) {
  const { name, Icon } = entries[entry]!;
  const wide = useMedia("(min-width: 900px)");
  return (
    <button
      type="button"
      aria-current={here ? "page" : undefined}
      title={wide ? undefined : t(name)}
      onClick={onClick}
      className={classes(
        "flex h-9 shrink-0 items-center gap-2.5 rounded-lg px-3 text-left transition-colors",
        here ? "bg-accent-soft font-medium text-accent" : "text-ink-soft hover:bg-sunken hover:text-ink",
      )}
    >
      <Icon size={16} aria-hidden className="shrink-0" />
      <span className="sr-only min-[900px]:not-sr-only min-[900px]:truncate">{t(name)}</span>
      {note}
    </button>
  );
}

/**
 * Shows how many tasks Codex is doing for phones, or a dot if there are none. Hidden while the access for
 * phones is switched off.
 */
function PhoneTasks() {
  const { status, activeRunners, connectedPhones } = useWatched(standby.state);
  if (status !== "starting" && status !== "running") return null;
  const tip =
    status === "starting"
      ? t("remoteBadge.starting")
      : connectedPhones
        ? t("remoteBadge.connected", { n: connectedPhones })
        : t("remoteBadge.running");
  return (
    <span
      title={tip}
      className={classes(
        "ml-auto hidden place-items-center rounded-full text-xs text-on-accent min-[900px]:grid",
        status === "starting" ? "animate-pulse bg-ink-faint" : "bg-accent",
        activeRunners > 0 ? "h-4.5 min-w-4.5 px-1" : "size-2",
      )}
    >
      <span className="sr-only">{tip}</span>
      {activeRunners > 9 ? "9+" : activeRunners || null}
    </span>
  );
}

/**
 * Shows the largest context window of Codex's models if the user has changed the default, because a larger
 * window can cost more.
 */
function WindowPeak() {
  const peak = useWindowPeak();
  if (!peak) return null;
  const { tokens, mode, over, threshold } = peak;
  const tip = t(mode === "global" ? "ctxwin.nav.tipGlobal" : "ctxwin.nav.tipPerModel", {
    tokens: count(tokens),
  });
  return (
    <span
      title={over ? tip + t("ctxwin.nav.tipOver", { threshold: count(threshold) }) : tip}
      className={classes(
        "ml-auto hidden text-xs tabular-nums min-[900px]:inline",
        over ? "text-warn" : "text-ink-faint",
      )}
    >
      {Math.round(tokens / 1000)}K
    </span>
  );
}
