import { useEffect, useState } from "react";
import { t } from "../i18n";
import { call, on } from "../native";
import type { DevToolInstall } from "../native/contract";
import { queries } from "../queries";
import { ActionDialog } from "../ui/ActionDialog";
import { Progress } from "../ui/Progress";
import { toast } from "../ui/toasts";
import { codexCliQuery } from "./target";

const tool = "codexCli";

interface Props {
  onClose: () => void;
  onInstalled?: () => void;
  failureText?: (error: unknown) => string;
}

/** Installs Codex's command-line tool with Codex's official install script. */
export function InstallDialog({ onClose, onInstalled, failureText }: Props) {
  const [progress, setProgress] = useState<DevToolInstall | null>(null);
  const [log, setLog] = useState<string[]>([]);
  useEffect(() => {
    const undo = [
      on("dev-tool-install", (event) => event.tool === tool && setProgress(event)),
      on("dev-tool-install-log", ({ tool: of, lines }) => of === tool && setLog((log) => [...log, ...lines])),
    ];
    return () => undo.forEach((stop) => stop());
  }, []);

  const install = async () => {
    setLog([]);
    // Hide the progress when the installation ends. Next to an error message, it would look as if the
    // installation were still running.
    await call("install_dev_tool", { tool }).finally(() => setProgress(null));
    await queries.refetchQueries(codexCliQuery);
    onClose();
    toast(t("dev.install.done"), "accent");
    onInstalled?.();
  };
  return (
    <ActionDialog
      title={t("dev.install.title")}
      action={t("dev.install.action")}
      running={t("dev.install.running")}
      onCancel={onClose}
      onAction={install}
      failureText={failureText}
    >
      <p>{t("dev.install.text")}</p>
      {progress && (
        <div className="mt-4">
          <p className="mb-2 text-sm">
            {progress.stage === "download" && progress.percent !== null
              ? t("dev.tool.downloading", { percent: progress.percent })
              : (progress.step ?? t("dev.install.running"))}
          </p>
          {progress.percent !== null && (
            <Progress label={t("dev.install.title")} percent={progress.percent} />
          )}
        </div>
      )}
      {log.length > 0 && (
        <details className="mt-4 text-sm">
          <summary className="cursor-pointer">{t("dev.install.log")}</summary>
          <pre className="mt-2 max-h-40 overflow-auto rounded-lg bg-sunken p-3 text-xs select-text">
            {log.join("\n")}
          </pre>
        </details>
      )}
    </ActionDialog>
  );
}
