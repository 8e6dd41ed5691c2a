import { report } from "../account/reporter";
import { syncCatalog } from "../catalog/sync";
import { codexRestart } from "../codex/restart";
import { t } from "../i18n";
import { on } from "../native";
import { Cancelled, serviceGate } from "../session/gate";
import { toast } from "../ui/toasts";
import { korvelService } from "./control";

const pauseAfterFailureMs = 5 * 60_000;

/** Keeps Codex's menu of models up to date while the service runs, until the returned function is called. */
export function refreshCatalog(): () => void {
  let busy = false;
  let notBefore = 0;
  let wasActive = false;

  const refresh = async () => {
    if (busy || !korvelService.isActive() || Date.now() < notBefore) return;
    busy = true;
    try {
      if ((await syncCatalog(serviceGate.capture(), { onlyWhenDue: true })) === null) return;
      void codexRestart.noteSettings();
      toast(t("catalogInject.autoRefreshed"));
    } catch (error) {
      if (error instanceof Cancelled) return;
      notBefore = Date.now() + pauseAfterFailureMs;
      const message = t("catalogInject.notRefreshed");
      report({ kind: "runtime", message, detail: String(error), path: "catalog.sync" });
    } finally {
      busy = false;
    }
  };
  const lookAtState = () => {
    if (korvelService.isActive() && !wasActive) void refresh();
    wasActive = korvelService.isActive();
  };
  const look = () => void refresh();

  lookAtState();
  window.addEventListener("focus", look);
  const undo = [korvelService.state.watch(lookAtState), on("codex-catalog-refresh-due", look)];
  return () => {
    window.removeEventListener("focus", look);
    undo.forEach((stop) => stop());
  };
}
