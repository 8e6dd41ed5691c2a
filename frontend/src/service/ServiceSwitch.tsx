import { t } from "../i18n";
import { openView } from "../navigation";
import { classes } from "../ui/classes";
import { Switch } from "../ui/fields";
import { useWatched } from "../watched";
import { korvelService } from "./control";
import { summaryOf } from "./summary";
import { switchOff, switchOn } from "./switching";

const dots = {
  on: "bg-accent",
  off: "bg-ink-faint",
  busy: "bg-ink-faint animate-pulse",
  warn: "bg-warn",
  failed: "bg-danger",
};

/** Shows whether Korvel's service is on, and the switch for it. A click on the text opens the details. */
export function ServiceSwitch() {
  const state = useWatched(korvelService.state);
  const { look, title, short = title } = summaryOf(state);
  return (
    <div className="flex items-center justify-between gap-2 border-t border-line px-0.5 py-3 min-[900px]:px-1.5">
      <button
        type="button"
        title={t("service.details")}
        onClick={() => openView(look === "failed" ? "overview" : "connection")}
        className="hidden min-w-0 flex-1 items-center gap-2 rounded-md text-left hover:text-accent min-[900px]:flex"
      >
        <span aria-hidden className={classes("size-2 shrink-0 rounded-full", dots[look])} />
        <span role="status" className="truncate">
          {short}
        </span>
      </button>
      <Switch
        bare
        label={`${t("service.title")}：${title}`}
        on={state.enabled}
        disabled={look === "busy"}
        onChange={(on) => void (on ? switchOn() : switchOff())}
      />
    </div>
  );
}
