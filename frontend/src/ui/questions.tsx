import type { ReactNode } from "react";
import { t } from "../i18n";
import { nextChange, useWatched, Watched } from "../watched";
import { ActionDialog } from "./ActionDialog";

interface Question {
  title: string;
  text?: ReactNode;
  /** Names what a "yes" does: "删除", never "确定". */
  yes: string;
  /** Null where there is nothing to decide. */
  no?: string | null;
  /** For what can't be undone. */
  danger?: boolean;
  /** It comes by itself: a key that was meant for the page must not answer it. */
  unasked?: boolean;
}

const open = new Watched<(Question & { number: number; answer: (yes: boolean) => void }) | null>(null);
let asked = 0;

/** Asks in a dialog; false when the user cancels or another question takes its place. */
export function ask(question: Question): Promise<boolean> {
  closeQuestion();
  return new Promise((answer) => open.set({ ...question, number: ++asked, answer }));
}

let forgotten = 0;

/** Says something that must be read, after what is being asked; false when a question takes its place. */
export async function tell(message: Pick<Question, "title" | "text" | "unasked">): Promise<boolean> {
  const before = forgotten;
  while (open.get()) await nextChange(open);
  if (forgotten !== before) return false;
  return ask({ unasked: true, ...message, yes: t("common.gotIt"), no: null });
}

export function closeQuestion(yes = false) {
  const question = open.get();
  open.set(null);
  question?.answer(yes);
}

/** For a user who leaves: what waits to be told was for him. */
export function forgetQuestions() {
  forgotten++;
  closeQuestion();
}

/** Where the questions of `ask` appear. Stands once in the page. */
export function Questions() {
  const question = useWatched(open);
  if (!question) return null;
  const { number, title, text, yes, no, danger, unasked } = question;
  return (
    <ActionDialog
      key={number} // The focus on a button of the last question must not answer this one.
      title={title}
      danger={danger}
      unasked={unasked}
      action={yes}
      cancel={no}
      onCancel={() => closeQuestion()}
      onAction={() => closeQuestion(true)}
    >
      {text}
    </ActionDialog>
  );
}
