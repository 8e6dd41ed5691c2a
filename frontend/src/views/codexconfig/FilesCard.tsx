import { Copy, FolderOpen, Pencil } from "lucide-react";
import { useState } from "react";
import { failureText } from "../../account/reporter";
import { codexRestart } from "../../codex/restart";
import { showFile } from "../../desktop/showFile";
import { t } from "../../i18n";
import { call } from "../../native";
import type { CodexConfigEditorSnapshot, CodexConfigFilePreview } from "../../native/contract";
import { askToDiscard, useLeaveGuard } from "../../navigation";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { classes } from "../../ui/classes";
import { copyText } from "../../ui/copy";
import { Notice } from "../../ui/Notice";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { toast } from "../../ui/toasts";
import { faultyLine, insteadOfText } from "./rules";
import { readAgain, type Snapshot } from "./snapshot";

type File = "config" | "auth";

/** Shows Codex's configuration files, with their secrets masked. */
export function FilesCard({ snapshot }: { snapshot: Snapshot }) {
  const [file, setFile] = useState<File>("config");
  const [editor, setEditor] = useState<CodexConfigEditorSnapshot | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const preview = snapshot[file];
  // Don't offer to edit a file that can't be parsed: its secrets can't be found, and so can't be masked.
  const editable = file === "config" && (snapshot.digest.parsed || !preview.exists);
  const openFolder = () => showFile(preview.exists ? preview.path : snapshot.codexHome);
  const edit = async () => {
    setFailure(null);
    try {
      setEditor(await call("read_codex_config_editor"));
    } catch (error) {
      setFailure(failureText(error, "codexConfig.editor"));
    }
  };
  return (
    <Card
      title={t("codexConfig.files")}
      action={
        !editor && (
          <div className="flex items-center gap-1">
            <IconButton
              label={t("common.copy")}
              icon={<Copy size={16} aria-hidden />}
              disabled={!preview.content}
              onClick={() => void copyText(preview.content)}
            />
            {file === "config" && !editable ? (
              <Button icon={<FolderOpen size={14} aria-hidden />} onClick={openFolder}>
                {t("settings.codexConfig.openFolder")}
              </Button>
            ) : (
              <IconButton
                label={t("settings.codexConfig.openFolder")}
                icon={<FolderOpen size={16} aria-hidden />}
                onClick={openFolder}
              />
            )}
            {editable && (
              <Button icon={<Pencil size={14} aria-hidden />} onClick={edit}>
                {t("common.edit")}
              </Button>
            )}
          </div>
        )
      }
    >
      {editor ? (
        <Editor editor={editor} onClose={() => setEditor(null)} />
      ) : (
        <>
          <SegmentedControl
            label={t("codexConfig.files")}
            value={file}
            onChange={setFile}
            options={[
              { value: "config", label: "config.toml" },
              { value: "auth", label: "auth.json" },
            ]}
          />
          {failure && (
            <Notice tone="danger" className="mt-3">
              {failure}
            </Notice>
          )}
          <Preview {...preview} fault={file === "config" ? snapshot.fault : undefined} />
        </>
      )}
    </Card>
  );
}

const marks = {
  expected: { look: "border-accent bg-accent-soft", tip: "codexConfig.mark.expected" },
  mismatch: { look: "border-danger bg-danger-soft", tip: "codexConfig.mark.mismatch" },
  faulty: { look: "border-danger bg-danger-soft", tip: "codexConfig.mark.faulty" },
} as const;

function showInside(line: HTMLElement | null) {
  const text = line?.closest("pre");
  if (text) text.scrollTop = line!.offsetTop - text.clientHeight / 2;
}

function Preview({ fault, ...preview }: CodexConfigFilePreview & Pick<Snapshot, "fault">) {
  const instead = insteadOfText(preview);
  const levels = new Map<number, keyof typeof marks>(
    preview.lineMarks.map(({ line, level }) => [line, level]),
  );
  if (fault) levels.set(faultyLine(fault), "faulty");
  return (
    <>
      <pre
        tabIndex={0}
        aria-label={preview.path}
        className="relative mt-3 max-h-96 overflow-auto rounded-lg border border-line bg-canvas py-2 font-mono text-sm"
      >
        {instead ? (
          <span className="px-4 text-ink-faint">{instead}</span>
        ) : (
          <div className="w-fit min-w-full">
            {preview.content
              .replace(/\n$/, "")
              .split("\n")
              .map((line, index) => {
                const level = levels.get(index + 1);
                const mark = level && marks[level];
                return (
                  <div
                    key={index}
                    ref={level === "faulty" ? showInside : undefined}
                    title={mark && t(mark.tip)}
                    className={classes("border-l-2 px-3.5", mark ? mark.look : "border-transparent")}
                  >
                    {line || " "}
                  </div>
                );
              })}
          </div>
        )}
      </pre>
      {preview.truncated && <p className="mt-2 text-sm text-ink-faint">{t("codexConfig.truncated")}</p>}
    </>
  );
}

function Editor({ editor, onClose }: { editor: CodexConfigEditorSnapshot; onClose: () => void }) {
  const [content, setContent] = useState(editor.content);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const changed = content !== editor.content;
  useLeaveGuard({ busy, unsaved: changed });
  const leave = async () => {
    if (!changed || (await askToDiscard())) onClose();
  };
  const save = async () => {
    setBusy(true);
    setFailure(null);
    try {
      await call("save_codex_config_editor", { input: { expectedHash: editor.expectedHash, content } });
      void codexRestart.noteSettings();
      await readAgain();
      onClose();
      toast(t("codexConfig.saved"), "accent");
    } catch (error) {
      setFailure(failureText(error, "codexConfig.save"));
      setBusy(false);
    }
  };
  return (
    <>
      <p className="-mt-2 mb-3 text-sm text-ink-faint">{t("codexConfig.editorHint")}</p>
      <textarea
        autoFocus
        aria-label="config.toml"
        value={content}
        onChange={(event) => setContent(event.target.value)}
        disabled={busy}
        spellCheck={false}
        wrap="off"
        className="h-96 w-full resize-y rounded-lg border border-line-strong bg-canvas px-4 py-2 font-mono text-sm focus:border-accent focus:outline-2 focus:outline-accent/25"
      />
      {failure && (
        <Notice tone="danger" className="mt-3">
          {failure}
        </Notice>
      )}
      <div className="mt-3 flex justify-end gap-2">
        <Button disabled={busy} onClick={() => void leave()}>
          {t("common.cancel")}
        </Button>
        <Button look="primary" busy={busy} disabled={!changed} onClick={save}>
          {t("codexConfig.saveFile")}
        </Button>
      </div>
    </>
  );
}
