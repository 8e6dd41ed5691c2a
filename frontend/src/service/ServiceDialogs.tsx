import { failureText } from "../account/reporter";
import { restartChatGptApp } from "../catalog/menuChanges";
import { codexRestart, type RestartReason } from "../codex/restart";
import { useLaunchAtLogin } from "../desktop/launchAtLogin";
import { t } from "../i18n";
import { call } from "../native";
import { appDialog } from "../navigation";
import { ActionDialog } from "../ui/ActionDialog";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";
import { Switch } from "../ui/fields";
import { toast } from "../ui/toasts";
import { useWatched } from "../watched";
import { korvelService } from "./control";
import { type Risk, risks } from "./gateNotices";
import { olderSetupNotice } from "./migration";

/** Shows notices and questions about Korvel's service, one at a time. */
export function ServiceDialogs() {
  const { phase } = useWatched(korvelService.state);
  const notice = useWatched(olderSetupNotice);
  const restart = useWatched(codexRestart.dialog);
  const [risk] = useWatched(risks);
  if (risk) return <RiskNotice key={risk.code} {...risk} />;
  if (notice === "pending" && phase === "active") return <MigrationNotice />;
  return restart && <RestartDialog reason={restart} />;
}

const restartTexts = {
  on: "restart.desc",
  off: "restart.descOff",
  port: "restart.descPort",
  open: "restart.descOpen",
} as const;

async function justOpen() {
  codexRestart.dialog.set(null);
  await call("open_codex_app").catch((error) => toast(failureText(error, "codex.open"), "danger"));
}

function RestartDialog({ reason }: { reason: RestartReason }) {
  return (
    <ActionDialog
      title={t("restart.title")}
      action={t("restart.button")}
      running={t("restart.running")}
      cancel={t("restart.later")}
      opensByItself={reason !== "open"}
      onCancel={() => codexRestart.dialog.set(null)}
      onAction={restartChatGptApp}
    >
      <p>{t(restartTexts[reason])}</p>
      {reason === "open" && (
        <Button className="mt-3" onClick={() => void justOpen()}>
          {t("restart.justOpen")}
        </Button>
      )}
    </ActionDialog>
  );
}

function RiskNotice({ title, body, requestId }: Risk) {
  const close = () => risks.set(risks.get().slice(1));
  const askSupport = () => {
    close();
    appDialog.set("support");
  };
  return (
    <Dialog
      stays
      title={title}
      onClose={close}
      actions={
        <>
          <Button onClick={askSupport}>{t("menu.support")}</Button>
          <Button look="primary" onClick={close}>
            {t("common.gotIt")}
          </Button>
        </>
      }
    >
      <p>{body}</p>
      {requestId && (
        <p className="mt-3 text-sm text-ink-faint">
          {t("gate.risk.requestId")} <code className="select-text">{requestId}</code>
        </p>
      )}
    </Dialog>
  );
}

function MigrationNotice() {
  const [atLogin, setAtLogin] = useLaunchAtLogin();
  const close = () => olderSetupNotice.set("seen");
  return (
    <Dialog
      title={t("proxyMigration.title")}
      onClose={close}
      actions={
        <Button look="primary" onClick={close}>
          {t("common.gotIt")}
        </Button>
      }
    >
      <div className="flex flex-col gap-2">
        <p>{t("proxyMigration.channel")}</p>
        <p>{t("proxyMigration.close")}</p>
        <p>{t("proxyMigration.quit")}</p>
        <Switch
          label={t("proxyMigration.autolaunch")}
          hint={t("proxyMigration.autolaunchHint")}
          on={atLogin}
          onChange={(on) => void setAtLogin(on)}
        />
      </div>
    </Dialog>
  );
}
