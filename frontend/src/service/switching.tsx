import { codexRestart } from "../codex/restart";
import { t } from "../i18n";
import { openView, place } from "../navigation";
import { ask } from "../ui/questions";
import { forgetToasts, toast } from "../ui/toasts";
import {
  codexNeedsService,
  codexWaits,
  korvelService,
  type Outcome,
  storedEnabled,
  storeEnabled,
} from "./control";
import { olderSetupNotice } from "./migration";

/**
 * Switches the service on. Fails if `stillWanted` returns false in the meantime. After a failure, the switch
 * in the page returns to its old position. But if Codex now waits for the service, the switch stays on.
 */
export async function switchOn(stillWanted?: () => boolean): Promise<Outcome> {
  if (korvelService.isChanging()) return "busy";
  const { enabled } = korvelService.state.get();
  const stored = storedEnabled();
  korvelService.update({ enabled: true, status: null });
  storeEnabled(true);
  codexRestart.needed.set("switch");
  forgetToasts("service");
  const outcome = await korvelService.start(stillWanted);
  if (outcome === "failed" && !codexWaits(korvelService.state.get())) {
    korvelService.update({ enabled });
    storeEnabled(stored);
  }
  if (outcome === "done") await tellAfterSwitch("on");
  return outcome;
}

let askingToStop = false;
export const isAskingToStop = () => askingToStop;

/** Asks the user whether to switch the service off, which makes Codex use its own account again. */
export async function askToStop({ byCommandLine = false } = {}): Promise<boolean> {
  const { status } = korvelService.state.get();
  askingToStop = true;
  try {
    return await ask({
      title: t("service.stop.title"),
      text: <StopText byCommandLine={byCommandLine} switcher={status?.thirdPartySwitcher ?? false} />,
      yes: t("service.stop.confirm"),
      opensByItself: byCommandLine,
    });
  } finally {
    askingToStop = false;
  }
}

/**
 * Switches the service off. Asks the user first if Codex is using the service, or waiting for it to start.
 */
export async function switchOff(): Promise<Outcome> {
  if (korvelService.isChanging()) return "busy";
  const { phase } = korvelService.state.get();
  if (codexNeedsService(korvelService.state.get())) {
    // Do nothing if the service has stopped while the question was open, because another program has taken
    // over Codex's configuration.
    if (!(await askToStop()) || korvelService.state.get().phase !== phase) return "cancelled";
    return giveCodexBack();
  }
  storeEnabled(false);
  korvelService.update({ phase: "stopped", enabled: false, failure: null });
  return "done";
}

/** Switches the service off without asking, and restores Codex's configuration. */
export async function giveCodexBack(): Promise<Outcome> {
  if (korvelService.isChanging()) return "busy";
  storeEnabled(false);
  korvelService.update({ enabled: false });
  codexRestart.needed.set("switch");
  if (place.get().view === "connection") await openView("overview");
  const outcome = await korvelService.stop();
  // Only say that the service is off if Codex's configuration could be restored.
  if (outcome === "done" && !korvelService.state.get().restoreFailure) await tellAfterSwitch("off");
  return outcome;
}

/** Repeats the last start or stop if it has failed; otherwise switches the service on. */
export function putRight(): Promise<Outcome> {
  const { phase, failure, restoreFailure } = korvelService.state.get();
  const off = failure ? failure.during === "stopping" : phase === "stopped" && restoreFailure;
  return off ? korvelService.stop() : switchOn();
}

let toggling = false;

export async function toggle() {
  if (toggling) return;
  toggling = true;
  try {
    await (codexNeedsService(korvelService.state.get()) ? switchOff() : switchOn());
  } finally {
    toggling = false;
  }
}

async function tellAfterSwitch(to: "on" | "off") {
  if (olderSetupNotice.get() === "pending" || (await codexRestart.offer(to))) return;
  toast(t(to === "on" ? "service.toast.enabled" : "service.toast.disabled"), "accent", "service");
}

function StopText({ byCommandLine, switcher }: { byCommandLine: boolean; switcher: boolean }) {
  return (
    <div className="flex flex-col gap-2">
      {byCommandLine && <p>{t("service.stop.byCommandLine")}</p>}
      <p>{t("service.stop.desc")}</p>
      <p>{t("service.stop.sessionsNotice")}</p>
      {switcher && <p>{t("service.stop.thirdPartyNotice")}</p>}
      <p>{t("service.stop.confirmQuestion")}</p>
    </div>
  );
}
