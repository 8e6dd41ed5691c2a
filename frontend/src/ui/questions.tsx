import { type ReactNode, useState } from "react";
import { textOf } from "../problem";
import { t } from "../i18n";
import { useWatched, Watched } from "../watched";
import { Button } from "./Button";
import { Dialog } from "./Dialog";
import { Notice } from "./Notice";

interface Question {
  title: string;
  text?: ReactNode;
  /** Says what will happen: "删除", never "确定". */
  confirm: string;
  /** Null where there is nothing to decide. */
  cancel?: string | null;
  /** For what can't be undone. */
  danger?: boolean;
}

interface Props extends Question {
  onCancel: () => void;
  /** While it runs the dialog stays; what it throws is shown in the dialog. */
  onConfirm: () => void | Promise<void>;
  /** Stands on the button while it runs. */
  confirming?: string;
  failureText?: (error: unknown) => string;
}

export function ConfirmDialog({
  title,
  text,
  confirm,
  cancel,
  danger,
  failureText = textOf,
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
          {cancel !== null && (
            <Button data-first={danger || undefined} disabled={busy} onClick={props.onCancel}>
              {cancel ?? t("common.cancel")}
            </Button>
          )}
          <Button
            data-first={!danger || undefined}
            type="submit"
            look={danger ? "danger" : "primary"}
            busy={busy}
          >
            {(busy && props.confirming) || confirm}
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

const open = new Watched<(Question & { answer: (yes: boolean) => void }) | null>(null);

/** Asks in a dialog; false when the user cancels or another question takes its place. */
export function ask(question: Question): Promise<boolean> {
  closeQuestion();
  return new Promise((answer) => open.set({ ...question, answer }));
}

/** Says something that must be read before going on. */
export const tell = (message: Omit<Question, "cancel" | "danger">) => void ask({ ...message, cancel: null });

export function closeQuestion(yes = false) {
  const question = open.get();
  open.set(null);
  question?.answer(yes);
}

/** Where the questions of `ask` appear. Stands once in the page. */
export function Questions() {
  const question = useWatched(open);
  if (!question) return null;
  return (
    <ConfirmDialog {...question} onCancel={() => closeQuestion()} onConfirm={() => closeQuestion(true)} />
  );
}
