import type { ReactNode } from "react";
import { t } from "../i18n";
import { nextChange, useWatched, Watched } from "../watched";
import { ActionDialog } from "./ActionDialog";

interface Question {
  title: string;
  text?: ReactNode;
  /** The text of the button for "yes". It names what will happen: "删除", never "确定". */
  yes: string;
  /** The text of the button for "no". Null leaves it out, for messages with nothing to decide. */
  no?: string | null;
  /** What a "yes" does can't be undone. */
  danger?: boolean;
  /**
   * The question appears by itself, maybe while the user is typing. No button gets the focus, so that the
   * user can't answer by accident.
   */
  opensByItself?: boolean;
}

const open = new Watched<(Question & { number: number; answer: (yes: boolean) => void }) | null>(null);
let asked = 0;

/** Asks the user in a dialog. Returns false if the user cancels, or if another question takes its place. */
export function ask(question: Question): Promise<boolean> {
  closeQuestion();
  return new Promise((answer) => open.set({ ...question, number: ++asked, answer }));
}

let forgotten = 0;

/** Shows a message once no question is open. Returns whether the user has confirmed it. */
export async function tell(message: Pick<Question, "title" | "text" | "opensByItself">): Promise<boolean> {
  const before = forgotten;
  while (open.get()) await nextChange(open);
  if (forgotten !== before) return false;
  return ask({ opensByItself: true, ...message, yes: t("common.gotIt"), no: null });
}

export function closeQuestion(yes = false) {
  const question = open.get();
  open.set(null);
  question?.answer(yes);
}

/**
 * Closes the open question, and drops the messages of `tell` that are waiting for it to close. Called when
 * the user is signed out.
 */
export function forgetQuestions() {
  forgotten++;
  closeQuestion();
}

/** Shows the questions of `ask`. Rendered once in the page. */
export function Questions() {
  const question = useWatched(open);
  if (!question) return null;
  const { number, title, text, yes, no, danger, opensByItself } = question;
  return (
    <ActionDialog
      key={number} // A new dialog for each question, so that no button keeps its focus.
      title={title}
      danger={danger}
      opensByItself={opensByItself}
      action={yes}
      cancel={no}
      onCancel={() => closeQuestion()}
      onAction={() => closeQuestion(true)}
    >
      {text}
    </ActionDialog>
  );
}
