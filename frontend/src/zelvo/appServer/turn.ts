import { t } from "../../i18n";
import { firstText, type Members, membersOf } from "../../json";
import { type AppServerClient, closeText, type ThreadOptions, type TurnInput } from "./client";
import { isAnswer } from "./events";

export interface TurnOptions extends ThreadOptions, TurnInput {
  /** The thread to continue. Without it, the turn begins a new thread. */
  threadId?: string | null;
  timeoutMs?: number;
  /** How long an interrupted turn may take to end. */
  graceMs?: number;
  /** Whether the turn fails if the connection ends. */
  rejectOnClose?: boolean;
  onThreadStarted?: (threadId: string) => unknown;
  /** Called after Codex has received the user's message. From then on, Codex may change files. */
  onTurnSubmitted?: (turnId: string | null) => unknown;
}

export interface TurnResult {
  text: string;
  threadId: string;
  interrupted: boolean;
  /** The pictures that Codex made, as base64. */
  images: string[];
}

class TurnFailure extends Error {
  override name = "TurnFailure";
  constructor(
    message: string,
    readonly code?: "transport_closed" | "turn_timeout",
  ) {
    super(message);
  }
}

/** Thrown if the turn was cancelled before Codex got the message. */
export class NeverBegun extends Error {
  override name = "NeverBegun";
}

type Timer = ReturnType<typeof setTimeout> | undefined;

const idleMs = 1_000;

/** A turn: one message to Codex, and everything that Codex does in response. */
export class CodexTurn {
  private threadId: string | null = null;
  private turnId: string | null = null;
  private interrupting = false;
  /** Makes `run` throw `NeverBegun`, as long as Codex hasn't got the message. */
  private giveUp: () => void = () => {};

  constructor(private readonly client: AppServerClient) {}

  /** Asks Codex to end the turn. If Codex hasn't got the message yet, `run` ends at once. */
  interrupt() {
    this.interrupting = true;
    this.giveUp();
    if (!this.threadId || !this.turnId) return;
    // Ignore failures: the end of the turn shows whether this worked.
    this.client.request("turn/interrupt", { threadId: this.threadId, turnId: this.turnId }).catch(() => {});
  }

  async run(text: string, options: TurnOptions): Promise<TurnResult> {
    const { client } = this;
    const { timeoutMs, graceMs = 10_000 } = options;
    const images: string[] = [];
    let [running, final] = ["", ""];
    let [started, timedOut, interrupted] = [false, false, false];
    let end!: () => void;
    let fail!: (error: Error) => void;
    const ended = new Promise<void>((resolve, reject) => ([end, fail] = [resolve, reject]));
    // Without this, a failure would be reported as an unhandled rejection, because `run` awaits `ended` only
    // later.
    ended.catch(() => {});
    this.giveUp = () => fail(new NeverBegun());
    const orFailure = <Result>(step: Promise<Result>): Promise<Result> =>
      Promise.race([step, ended.then(() => step)]);

    const on = (method: string, listener: (params: Members) => void) =>
      // Ignore the events of other threads, such as those of subagents that Codex starts.
      client.on(method, (params) => {
        if (!params.threadId || params.threadId === this.threadId) listener(params);
      });
    const listening = [
      on("item/agentMessage/delta", ({ delta, text }) => (running += firstPart(delta, text))),
      on("item/completed", ({ item }) => {
        const done = membersOf(item);
        const { type, text, result } = done;
        if (isAnswer(done) && firstText(text)) final = String(text);
        if (type === "imageGeneration" && firstText(result)) images.push(String(result));
      }),
      on("turn/started", ({ turn }) => {
        started = true;
        this.noteTurnId(membersOf(turn).id);
      }),
      on("turn/completed", ({ turn }) => {
        const { status, error } = membersOf(turn);
        interrupted = status === "interrupted";
        if (status === "failed") fail(new TurnFailure(errorText({ error })));
        else end();
      }),
      on("thread/status/changed", ({ status }) => {
        // Wait a moment before ending the turn: usually, "turn/completed" follows at once and tells whether
        // it failed.
        if (started && (membersOf(status).type ?? status) === "idle") idle = setTimeout(end, idleMs);
      }),
      on("error", (params) => {
        // If `willRetry` is set, Codex tries again by itself.
        if (params.willRetry !== true) fail(new TurnFailure(errorText(params)));
      }),
    ];
    if (options.rejectOnClose)
      listening.push(
        client.onClose((code, why) => {
          const reason = closeText(code, why);
          fail(new TurnFailure(t("zelvo.turn.closed", { reason }), "transport_closed"));
        }),
      );
    let idle: Timer;
    let timer: Timer;
    if (timeoutMs)
      timer = setTimeout(() => {
        timedOut = true;
        this.interrupt();
        const late = new TurnFailure(t("zelvo.turn.timeout"), "turn_timeout");
        timer = setTimeout(() => fail(late), graceMs);
      }, timeoutMs);

    try {
      await orFailure(client.initialize());
      const threadId = await orFailure(this.openThread(options));
      this.threadId = threadId;
      await options.onThreadStarted?.(threadId);
      if (this.interrupting) throw new NeverBegun();
      this.giveUp = () => {};
      const { turn } = await orFailure(client.startTurn(threadId, text, options));
      this.noteTurnId(membersOf(turn).id);
      await options.onTurnSubmitted?.(this.turnId);
      await ended;
      return { text: final || running.trim(), threadId, interrupted: timedOut || interrupted, images };
    } finally {
      clearTimeout(timer);
      clearTimeout(idle);
      for (const stop of listening) stop();
    }
  }

  private async openThread(options: TurnOptions): Promise<string> {
    if (!options.threadId) return this.client.startThread(options);
    await this.client.resumeThread(options.threadId, options);
    return options.threadId;
  }

  private noteTurnId(turnId: unknown) {
    if (this.turnId || typeof turnId !== "string") return;
    this.turnId = turnId;
    if (this.interrupting) this.interrupt();
  }
}

const firstPart = (...values: unknown[]) => values.find((value) => typeof value === "string") ?? "";

const errorText = ({ message, error }: Members) =>
  firstText(message, membersOf(error).message) ?? t("zelvo.turn.failed");
