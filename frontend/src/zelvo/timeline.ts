import { call } from "../native";
import { publish } from "./changes";

interface Entry {
  kind: string;
  payload: Record<string, unknown>;
}

/**
 * The kinds of events that each carry one piece of a longer text. For each kind: the member that holds the
 * piece, and the member that identifies the whole text.
 */
const growing: Record<string, [text: string, of: string]> = {
  "codex.assistant-delta": ["text", "itemId"],
  "codex.reasoning-delta": ["text", "type"],
  "codex.tool-output": ["chunk", "id"],
};

// Keeps events short, because phones accept no message of more than 4 MiB.
const longestText = 200_000;

/** Writes the events of one operation to the thread's timeline, one after the other. */
export class Timeline {
  private readonly waiting: Entry[] = [];
  private lastWrite: Promise<unknown> = Promise.resolve();
  private failure: unknown = null;

  constructor(
    private readonly threadId: string,
    private readonly operationId: string,
  ) {}

  /** Writes an event. Throws if that fails. */
  record(kind: string, payload: Entry["payload"] = {}): Promise<void> {
    const entry = { kind, payload: shortened(payload) };
    this.waiting.push(entry);
    const written = this.lastWrite.then(async () => {
      this.waiting.shift();
      const { threadId, operationId } = this;
      const event = await call("zelvo_append_timeline_event", { input: { threadId, operationId, ...entry } });
      publish({ kind: "event", event });
    });
    this.lastWrite = written.catch((error) => (this.failure ??= error));
    return written;
  }

  /**
   * Like `record`, but doesn't wait or throw: `settled` reports a failure. If pieces of a text arrive faster
   * than they can be written, several are written as one event.
   */
  note(kind: string, payload: Entry["payload"]) {
    const last = this.waiting.at(-1);
    const [text, of] = growing[kind] ?? [];
    if (text && last?.kind === kind && last.payload[of!] === payload[of!])
      last.payload = shortened({ ...last.payload, [text]: `${last.payload[text]}${payload[text]}` });
    else this.record(kind, payload).catch(() => {});
  }

  /** Waits until all events are written. Throws if one of them couldn't be. */
  async settled() {
    await this.lastWrite;
    if (this.failure) throw this.failure;
  }
}

const shortened = (payload: Entry["payload"]) =>
  Object.fromEntries(
    Object.entries(payload).map(([key, value]) => [
      key,
      typeof value === "string" && value.length > longestText ? `${value.slice(0, endOfCut(value))}…` : value,
    ]),
  );

/**
 * Returns the length to which a text is cut before "…" is added. Never splits an emoji, but keeps it. If it
 * were left out, the "…" would still be within this length. If the text then grew and was cut again, it would
 * get a second "…".
 */
const endOfCut = (text: string) =>
  text.codePointAt(longestText - 1)! > 0xffff ? longestText + 1 : longestText;
