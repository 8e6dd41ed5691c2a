import { useQuery } from "@tanstack/react-query";
import { Power, PowerOff, TriangleAlert } from "lucide-react";
import { codexAppQuery, codexRestart } from "../../codex/restart";
import { useCodex } from "../../codex/target";
import { t } from "../../i18n";
import { openView } from "../../navigation";
import { chosenRelayService, injections, relayMode } from "../../relays/choice";
import { korvelService } from "../../service/control";
import { summaryOf } from "../../service/summary";
import { putRight } from "../../service/switching";
import { Button } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { ReservedSpace } from "../../ui/ReservedSpace";
import { Spinner } from "../../ui/Spinner";
import { storedTexts, useWatched } from "../../watched";

const looks = {
  on: { colours: "bg-accent text-on-accent", icon: <Power size={20} aria-hidden /> },
  off: { colours: "bg-sunken text-ink-faint", icon: <PowerOff size={20} aria-hidden /> },
  busy: { colours: "bg-accent-soft text-accent", icon: <Spinner size={20} /> },
  warn: { colours: "bg-warn-soft text-warn", icon: <TriangleAlert size={20} aria-hidden /> },
  failed: { colours: "bg-danger-soft text-danger", icon: <TriangleAlert size={20} aria-hidden /> },
};

/** Shows whether Codex works through Korvel. If not, offers a button that fixes the problem. */
export function ServiceCard() {
  const state = useWatched(korvelService.state);
  useWatched(storedTexts);
  const restart = useWatched(codexRestart.needed);
  const { look, title, text, note, action } = summaryOf(state);
  const { codex } = useCodex();
  const app = useQuery(codexAppQuery).data?.installed;
  const outdated = restart !== null && (look === "on" || look === "off");
  const hint = outdated ? t("service.restartHint", { app: app ? "ChatGPT" : "Codex" }) : note;
  const details = state.status?.configReadable === false ? "codexconfig" : "connection";
  const { colours, icon } = looks[look];
  return (
    <ReservedSpace heightKey="service" temporary={look === "busy"}>
      <section
        aria-label={t("service.title")}
        className="flex flex-1 flex-wrap items-center gap-x-4 gap-y-3 rounded-xl border border-line bg-surface p-5 shadow-card"
      >
        <div className={classes("grid size-11 shrink-0 place-items-center rounded-full", colours)}>
          {icon}
        </div>
        <div role={look === "failed" ? "alert" : undefined} className="min-w-60 flex-1">
          <h2 className="text-lg">{title}</h2>
          <p className="text-ink-soft select-text">
            {look !== "on"
              ? text
              : codex?.installed === false
                ? t("service.activeWithoutCodex")
                : answersText()}
          </p>
          {hint && <p className="mt-0.5 text-sm text-ink-faint">{hint}</p>}
        </div>
        {outdated && app && (
          <Button onClick={() => codexRestart.dialog.set(look)}>{t("restart.button")}</Button>
        )}
        {(look === "on" || look === "failed") && (
          <Button look="quiet" className="last:-mr-3" onClick={() => openView(details)}>
            {t(details === "connection" ? "service.details" : "service.config")}
          </Button>
        )}
        {action && (
          // Don't highlight this button if Codex isn't installed: the user should install Codex first.
          <Button look={codex?.installed === false ? "plain" : "primary"} onClick={() => void putRight()}>
            {action}
          </Button>
        )}
      </section>
    </ReservedSpace>
  );
}

/** Returns a sentence that says which model service answers Codex. */
function answersText() {
  if (relayMode() === "inject")
    return t(Object.keys(injections()).length > 0 ? "service.activeMixed" : "service.activeText");
  const relayService = chosenRelayService();
  return relayService ? t("service.activeRelay", { name: relayService.label }) : t("service.activeText");
}
