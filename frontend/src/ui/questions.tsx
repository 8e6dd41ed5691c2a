import { type ReactNode, useState, useSyncExternalStore } from "react";
import { t } from "../i18n";
import { Button } from "./Button";
import { Dialog } from "./Dialog";
import { Notice } from "./Notice";

interface Question {
  title: string;
  text?: ReactNode;
  /** Says what will happen: "删除", never "确定". */
  confirm: string;
  cancel?: string;
  /** For what can't be undone. */
  danger?: boolean;
}

interface Props extends Question {
  onCancel: () => void;
  /** While it runs the dialog stays; what it throws is shown in the dialog. */
  onConfirm: () => void | Promise<void>;
  failureText?: (error: unknown) => string;
}

export function ConfirmDialog({
  title,
  text,
  confirm,
  cancel,
  danger,
  failureText = String,
  ...props
}: Props) {
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();
  const run = async () => {
    setBusy(true);
    setFailure(undefined);
    try {
      await props.onConfirm();
    } catch (error) {
      setFailure(failureText(error));
    } finally {
      setBusy(false);
    }
  };
  return (
    <Dialog
      title={title}
      onClose={busy ? undefined : props.onCancel}
      onSubmit={run}
      actions={
        <>
          <Button data-first={danger || undefined} disabled={busy} onClick={props.onCancel}>
            {cancel ?? t("common.cancel")}
          </Button>
          <Button
            data-first={!danger || undefined}
            type="submit"
            look={danger ? "danger" : "primary"}
            busy={busy}
          >
            {confirm}
          </Button>
        </>
      }
    >
      {text}
      {failure && (
        <Notice tone="danger" className="mt-4">
          {failure}
        </Notice>
      )}
    </Dialog>
  );
}

let open: (Question & { answer: (yes: boolean) => void }) | null = null;
const watchers = new Set<() => void>();
const show = (next: typeof open) => {
  open?.answer(false);
  open = next;
  watchers.forEach((changed) => changed());
};

/** Asks in a dialog; false when the user cancels or another question takes its place. */
export function ask(question: Question): Promise<boolean> {
  return new Promise((answer) => show({ ...question, answer }));
}

/** Where the questions of `ask` appear. Stands once in the page. */
export function Questions() {
  const question = useSyncExternalStore(
    (changed) => (watchers.add(changed), () => watchers.delete(changed)),
    () => open,
  );
  if (!question) return null;
  const confirm = () => {
    question.answer(true);
    show(null);
  };
  return <ConfirmDialog {...question} onCancel={() => show(null)} onConfirm={confirm} />;
}
