import { useQuery } from "@tanstack/react-query";
import { FolderOpen } from "lucide-react";
import { useState } from "react";
import { failureText } from "../account/reporter";
import { type Text, t } from "../i18n";
import { call } from "../native";
import { Problem } from "../problem";
import { dialogs } from "../shell";
import { ActionDialog } from "../ui/ActionDialog";
import { Answer } from "../ui/Answer";
import { Button } from "../ui/Button";
import { classes } from "../ui/classes";
import { Select } from "../ui/fields";
import { Notice } from "../ui/Notice";
import { StoredText, useWatched } from "../watched";
import { foldersOf, withFolder } from "./rules";
import { codexTerminal } from "./terminal";
import { useVscodeBridge, VscodeBridge } from "./VscodeBridge";

const stored = new StoredText("korvel.codexCliDirectories", "null");

const failures: Record<string, Text> = {
  terminal_missing: "terminal.pick.missing",
  directory_unavailable: "terminal.launch.directoryMissing",
  vscode_missing: "terminal.pick.missing",
  vscode_bridge_required: "terminal.vscode.required",
  vscode_workspace_untrusted: "terminal.vscode.untrusted",
  vscode_launch_unconfirmed: "terminal.vscode.unconfirmed",
};

/** Lets the user choose a terminal and a folder, and opens Codex's command-line tool there. */
export function LaunchDialog({ onClose }: { onClose: () => void }) {
  const apps = useQuery({
    queryKey: ["terminals"],
    queryFn: () => call("list_terminal_apps"),
  });
  const wanted = useWatched(codexTerminal);
  const folders = foldersOf(useWatched(stored));
  const [folder, setFolder] = useState(folders.lastDirectory ?? folders.directories[0] ?? null);
  const [gone, setGone] = useState<string | null>(null);
  const chosen = apps.data?.find(({ id }) => id === wanted) ?? apps.data?.[0];
  const bridge = useVscodeBridge(chosen?.kind === "vscode" ? chosen.id : null);
  const shown =
    folder && !folders.directories.includes(folder) ? [...folders.directories, folder] : folders.directories;

  const open = async () => {
    try {
      await call("open_codex_cli", { terminal: chosen!.id, directory: folder! });
    } catch (error) {
      if (error === "terminal_missing" || error === "vscode_missing") {
        codexTerminal.set("");
        void apps.refetch();
      }
      if (error === "directory_unavailable") setGone(folder);
      if (error === "vscode_bridge_required") void bridge.refetch();
      const known = failures[String(error)];
      if (!known) failureText(error, "codex.launch");
      throw new Problem(t((known ?? "terminal.launch.failed") as "terminal.launch.failed"));
    }
    codexTerminal.set(chosen!.id);
    stored.set(JSON.stringify(withFolder(folders, folder!)));
    onClose();
  };
  const choose = async () => {
    const picked = await dialogs.chooseFolder(t("terminal.launch.choose"));
    if (picked) setFolder(picked);
  };
  return (
    <ActionDialog
      title={t("terminal.launch.title")}
      action={t("terminal.launch.open")}
      disabled={!chosen || !folder || (chosen.kind === "vscode" && !bridge.data?.ready)}
      onCancel={onClose}
      onAction={open}
    >
      <Answer query={apps} failed={t("terminal.launch.listFailed")}>
        {(list) =>
          list.length === 0 ? (
            <Notice>{t("terminal.pick.empty")}</Notice>
          ) : (
            <div className="flex flex-col gap-4">
              <Select
                label={t("terminal.pick.label")}
                value={chosen!.id}
                onChange={codexTerminal.set}
                options={list.map(({ id, name }) => ({ value: id, label: name }))}
                problem={wanted && chosen!.id !== wanted ? t("terminal.pick.missing") : null}
              />
              {chosen!.kind === "vscode" && <VscodeBridge editor={chosen!.id} />}
              <div>
                <div className="mb-1.5 text-sm font-medium text-ink">{t("terminal.launch.folder")}</div>
                <div
                  role="radiogroup"
                  aria-label={t("terminal.launch.folder")}
                  className="flex flex-col gap-1.5"
                >
                  {shown.map((each) => (
                    <button
                      key={each}
                      type="button"
                      role="radio"
                      aria-checked={each === folder}
                      onClick={() => setFolder(each)}
                      className={classes(
                        "flex items-center justify-between gap-3 rounded-lg border px-3 py-2 text-left",
                        each === folder ? "border-accent bg-accent-soft" : "border-line hover:bg-sunken",
                      )}
                    >
                      <span className="min-w-0 truncate text-ink">{each}</span>
                      {each === gone ? (
                        <span className="shrink-0 text-sm text-danger">{t("terminal.launch.gone")}</span>
                      ) : (
                        each === folders.lastDirectory && (
                          <span className="shrink-0 text-sm text-ink-faint">{t("terminal.launch.last")}</span>
                        )
                      )}
                    </button>
                  ))}
                </div>
                {shown.length === 0 && <p>{t("terminal.launch.noFolder")}</p>}
                <Button
                  className="mt-2"
                  icon={<FolderOpen size={16} aria-hidden />}
                  onClick={() => void choose()}
                >
                  {t("terminal.launch.choose")}
                </Button>
              </div>
            </div>
          )
        }
      </Answer>
    </ActionDialog>
  );
}
