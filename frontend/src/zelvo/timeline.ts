import { call } from "../native";
import { publish } from "./changes";

interface Entry {
  kind: string;
  payload: Record<string, unknown>;
}

/** Texts that come in pieces: the member that grows, and the one that tells whose it is. */
const growing: Record<string, [text: string, of: string]> = {
  "codex.assistant-delta": ["text", "itemId"],
  "codex.reasoning-delta": ["text", "type"],
  "codex.tool-output": ["chunk", "id"],
};

// A phone takes no message above 4 MiB.
const longestText = 200_000;

/** Writes down what happens in one run, in the order of the calls. */
export class Timeline {
  private readonly waiting: Entry[] = [];
  private lastWrite: Promise<unknown> = Promise.resolve();
  private failure: unknown = null;

  constructor(
    private readonly threadId: string,
    private readonly operationId: string,
  ) {}

  /** Fails when it could not be written. */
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

  /** The same for what Codex tells: `settled` reports a failure. Pieces that come faster than they are written join. */
  note(kind: string, payload: Entry["payload"]) {
    const last = this.waiting.at(-1);
    const [text, of] = growing[kind] ?? [];
    if (text && last?.kind === kind && last.payload[of!] === payload[of!])
      last.payload = shortened({ ...last.payload, [text]: `${last.payload[text]}${payload[text]}` });
    else this.record(kind, payload).catch(() => {});
  }

  /** Waits until all is written. Fails with the first failure. */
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
 * An emoji takes two places in a string, and the native side refuses half of one. So a cut that would halve an emoji
 * comes behind it. Before it, a text that goes on growing would get a second "…".
 */
const endOfCut = (text: string) =>
  text.codePointAt(longestText - 1)! > 0xffff ? longestText + 1 : longestText;
