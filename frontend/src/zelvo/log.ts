import { OfUser } from "../session/session";

export type LogKind =
  "connect" | "disconnect" | "task" | "progress" | "done" | "approve" | "deny" | "error" | "info";

export interface LogEntry {
  id: number;
  ts: number;
  kind: LogKind;
  text: string;
  detail?: string;
}

const mostEntries = 300;
const mostProblems = 30;
const problemKinds: LogKind[] = ["error", "deny", "disconnect"];

/** The log of phones' connections and operations, newest last. Contains no messages, paths or file names. */
export const activity = new OfUser<readonly LogEntry[]>([]);
/** The problems from the log, which are kept for longer than its other entries. */
export const problems = new OfUser<readonly LogEntry[]>([]);

let lastId = 0;

export function log(kind: LogKind, text: string, detail?: string) {
  const entry = { id: ++lastId, ts: Date.now(), kind, text, detail };
  activity.set([...activity.get(), entry].slice(-mostEntries));
  if (problemKinds.includes(kind)) problems.set([...problems.get(), entry].slice(-mostProblems));
}

export const clearLog = () => activity.set([]);
