import { FolderOpen } from "lucide-react";
import { useState } from "react";
import { failureText } from "../../account/reporter";
import { t } from "../../i18n";
import { call } from "../../native";
import type { ChatpackPreview, ImportReport } from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { dialogs } from "../../shell";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button } from "../../ui/Button";
import { Notice } from "../../ui/Notice";

interface Props {
  /** A chat package that a phone has sent. */
  item: { id: string; title: string; preview?: ChatpackPreview };
  onImported: (report: ImportReport) => void;
  onCancel: () => void;
}

/** Asks in which folder Codex should work when the user continues the thread. Then imports the thread. */
export function ImportDialog({ item, onImported, onCancel }: Props) {
  const { preview } = item;
  const [folder, setFolder] = useState((preview?.suggestedWorkDirExists && preview.suggestedWorkDir) || "");
  const [failure, setFailure] = useState<string>();
  const [busy, setBusy] = useState(false);
  useLeaveGuard({ busy });

  const choose = async () => {
    setFailure(undefined);
    try {
      setFolder((await dialogs.chooseFolder(t("transfer.import.workDir"))) ?? folder);
    } catch (error) {
      setFailure(failureText(error, "chatTransfer.workDirDialog"));
    }
  };
  const run = async () => {
    setBusy(true);
    try {
      onImported(await call("import_received_chatpack", { uploadId: item.id, workDir: folder }));
    } finally {
      setBusy(false);
    }
  };
  const project = preview && projectLine(preview);
  return (
    <ActionDialog
      title={t("transfer.import.title")}
      action={t("transfer.import.action")}
      running={t("transfer.import.running")}
      disabled={!folder}
      failureText={(error) => failureText(error, "chatTransfer.importReceived")}
      onAction={run}
      onCancel={onCancel}
    >
      <p className="truncate font-medium text-ink">{item.title}</p>
      <p className="text-ink-soft">{t("transfer.import.text")}</p>
      {project && <Notice className="mt-4">{project}</Notice>}
      <section className="mt-5">
        <h3>{t("transfer.import.workDir")}</h3>
        <p className="text-sm text-ink-faint">{t("transfer.import.workDirDesc")}</p>
        <div className="mt-2 flex items-center gap-3 rounded-lg bg-sunken py-2 pr-2 pl-3">
          <span className={folder ? "min-w-0 flex-1 truncate" : "flex-1 text-ink-faint"} title={folder}>
            {folder || t("transfer.import.workDirNone")}
          </span>
          <Button
            data-first={!folder || undefined}
            disabled={busy}
            icon={<FolderOpen size={16} aria-hidden />}
            onClick={choose}
          >
            {t("transfer.import.choose")}
          </Button>
        </div>
        {failure && <p className="mt-1.5 text-sm text-danger">{failure}</p>}
      </section>
      <ul role="none" className="mt-5 list-disc pl-5 text-sm text-ink-soft">
        <li>{t("transfer.import.willDo")}</li>
        <li>{t("transfer.import.wontDo")}</li>
        <li>{t("transfer.import.filesDiffer")}</li>
      </ul>
    </ActionDialog>
  );
}

/** Says to which project the thread belonged, and whether this computer has that project. */
function projectLine({ projectName: name, ...preview }: ChatpackPreview) {
  if (!name) return null;
  if (preview.matchKind === "candidate") return t("transfer.import.sameName", { name });
  if (!preview.matchedProjectName) return t("transfer.import.noProject", { name });
  return t(preview.suggestedWorkDirExists ? "transfer.import.folderFound" : "transfer.import.projectFound", {
    name,
  });
}
