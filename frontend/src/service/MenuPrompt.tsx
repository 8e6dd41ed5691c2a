import { useEffect, useState } from "react";
import { menuChanges, restartChatGptApp } from "../catalog/menuChanges";
import { useCodex } from "../codex/target";
import { t } from "../i18n";
import { call } from "../native";
import { ActionDialog } from "../ui/ActionDialog";
import { openDialogs } from "../ui/Dialog";
import { useWatched, watchAttention } from "../watched";
import { korvelService } from "./control";

/**
 * The ChatGPT application contains a copy of Codex, whose menu shows new models only after a restart. If
 * models are missing in that menu, offers to restart the application as soon as no other dialog is open.
 */
export function MenuPrompt() {
  const pending = useWatched(menuChanges.pending);
  const { phase } = useWatched(korvelService.state);
  const [offered, setOffered] = useState<string[]>([]);
  const usesApp = useCodex().host === "app";
  const waiting = pending.size > 0 && phase === "active" && usesApp;

  useEffect(() => {
    if (!waiting) return;
    const look = async () => {
      const { appServers } = await call("codex_app_model_runtime");
      menuChanges.keepOnly(appServers);
      if (document.visibilityState === "visible" && !openDialogs.get().length)
        setOffered([...menuChanges.pending.get().keys()]);
    };
    // Ignore failures: `look` runs again when the window gets the focus, or a dialog opens or closes.
    const handle = () => void look().catch(() => {});
    handle();
    const undo = [openDialogs.watch(handle), watchAttention(handle)];
    return () => undo.forEach((stop) => stop());
  }, [waiting]);

  const models = offered.filter((model) => pending.has(model));
  if (!waiting || models.length === 0) return null;
  return (
    <ActionDialog
      title={t("catalogUpdate.title")}
      action={t("restart.button")}
      running={t("restart.running")}
      cancel={t("restart.later")}
      opensByItself
      onCancel={() => menuChanges.clear(models)}
      onAction={restartChatGptApp}
    >
      <p>{t("catalogUpdate.text")}</p>
      <ul className="mt-2 flex max-h-40 flex-col gap-1 overflow-y-auto">
        {models.map((model) => (
          <li key={model}>
            <code>{model}</code>
          </li>
        ))}
      </ul>
    </ActionDialog>
  );
}
