import { outage } from "../account/outage";
import { reportFrom } from "../account/reporter";
import { codexRestart } from "../codex/restart";
import { type Text, t } from "../i18n";
import { call, on } from "../native";
import { openView, place } from "../navigation";
import { launchAtLogin } from "../shell";
import { toast } from "../ui/toasts";
import { runWhile, watchAttention } from "../watched";
import { refreshCatalog } from "./catalogRefresh";
import { codexNeedsService, korvelService } from "./control";
import { followGateNotices } from "./gateNotices";
import type { Displacement } from "./rules";
import { isAskingToStop, toggle } from "./switching";
import { followUsage } from "./usage";
import { showRelayServiceInTitle } from "./title";

const ownershipEveryMs = 10_000;
const healthEveryMs = 30_000;
const appEveryMs = 3_000;

/** Runs the service for the user who has signed in, until the returned function is called. */
export function runService(): () => void {
  const lookAtOwnership = () => {
    if (document.visibilityState === "visible")
      korvelService.lookAtOwnership().catch(reportFrom("service.ownership"));
  };
  const repeatFailedStart = () => {
    // Don't start the service while a dialog asks the user whether to switch it off. After a start, the
    // user's answer would be ignored.
    if (!isAskingToStop()) void korvelService.repeatFailedStart();
  };
  const lookAtHealth = () => {
    korvelService.lookAtHealth().catch(reportFrom("service.recover"));
    repeatFailedStart();
  };

  korvelService.reset();
  korvelService.startAtFirst().catch(reportFrom("service.start"));
  launchAtLoginByDefault().catch(reportFrom("autoLaunch.default"));
  const timers = [setInterval(lookAtOwnership, ownershipEveryMs), setInterval(lookAtHealth, healthEveryMs)];
  const undo = [
    watchAttention(lookAtOwnership),
    outage.watch(repeatFailedStart),
    korvelService.displacedBy.watch(tellOfDisplacement),
    showInTray(reportFrom("tray.active")),
    followGateNotices(),
    refreshCatalog(),
    followUsage(),
    showRelayServiceInTitle(),
    on("tray-service-toggle", () => void toggle()),
    // Once a request arrives at the proxy, Codex uses the service, so Codex needn't be restarted.
    runWhile(
      () => codexRestart.needed.get() === "switch",
      codexRestart.needed.watch,
      () => on("codex-proxy-event", () => codexRestart.needed.set(null)),
    ),
    // Once the ChatGPT application has ended, changed settings call for no restart: it reads them at its next
    // start.
    runWhile(
      () => codexRestart.needed.get() === "settings",
      codexRestart.needed.watch,
      () => {
        const timer = setInterval(() => void codexRestart.forgetSettings(), appEveryMs);
        return () => clearInterval(timer);
      },
    ),
  ];
  return () => {
    timers.forEach(clearInterval);
    undo.forEach((stop) => stop());
  };
}

const displacementTexts = {
  otherKorvel: "service.toast.takenOver",
  linkDrift: "service.toast.linkDrift",
  otherProgram: "service.toast.externalTookOver",
  externalCleared: "service.toast.externalCleared",
} as const satisfies Record<Displacement, Text>;

function tellOfDisplacement() {
  toast(t(displacementTexts[korvelService.displacedBy.get()!]), "warn", "service");
  if (place.get().view === "connection") void openView("overview");
}

function showInTray(failed: (error: unknown) => void) {
  let shown: boolean | null = null;
  const show = () => {
    if (korvelService.isChanging()) return;
    const active = codexNeedsService(korvelService.state.get());
    if (active === shown) return;
    shown = active;
    call("set_tray_active", { active }).catch(failed);
  };
  show();
  return korvelService.state.watch(show);
}

/** Makes Korvel start at login, but only after the first sign-in ever: from then on, the user decides. */
async function launchAtLoginByDefault() {
  const key = "korvel.autoLaunch.defaultApplied";
  if (localStorage.getItem(key)) return;
  localStorage.setItem(key, "1");
  await launchAtLogin.enable();
}
