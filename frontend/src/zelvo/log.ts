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

/** What happened on the way to the phones, the newest at the end. Holds no contents, paths or file names. */
export const activity = new OfUser<readonly LogEntry[]>([]);
/** The problems among them, which stay for longer. */
export const problems = new OfUser<readonly LogEntry[]>([]);

let lastId = 0;

export function log(kind: LogKind, text: string, detail?: string) {
  const entry = { id: ++lastId, ts: Date.now(), kind, text, detail };
  activity.set([...activity.get(), entry].slice(-mostEntries));
  if (problemKinds.includes(kind)) problems.set([...problems.get(), entry].slice(-mostProblems));
}

export const clearLog = () => activity.set([]);
