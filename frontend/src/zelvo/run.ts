import { reportFrom } from "../account/reporter";
import { membersOf } from "../json";
import { call } from "../native";
import type { DispatchableOperation } from "../native/contract";
import { closeText } from "./appServer/client";
import type { ApprovalRequest } from "./appServer/requests";
import { CodexTurn, NeverBegun, type TurnResult } from "./appServer/turn";
import { publish } from "./changes";
import { outcomeOf } from "./outcomes";
import { isEmptyThread, isMissingThread, isWriterConflict } from "./ownership";
import type { Runner, StartRunner } from "./runner";
import { changeOperationState, changeThreadOwner, publishApproval } from "./store";
import { Timeline } from "./timeline";
import { pause, succeeds } from "../waiting";

export type Decision = "approved" | "denied";

const turnLimitMs = 2 * 60 * 60_000;
const approvalLimitMs = 2 * 60_000;
const lookForStallMs = 30_000;
const quietMs = 3 * 60_000;
const writerLimitMs = 10_000;
const fullDiskPauseMs = 10_000;
const mostImages = 8;

class OwnerUnavailable extends Error {
  constructor(readonly owner: string) {
    super(`owner_unavailable:${owner}`);
  }
}

/** Returns whether Codex warns that it couldn't save a thread. */
const isSavingFailure = (notice: unknown) =>
  /^Failed to save the conversation/.test(String(membersOf(notice).message));

/**
 * Returns whether a change to the database has failed because the disk or the user's quota is full. SQLite calls
 * a full quota "disk I/O error".
 */
const isDiskFull = (error: unknown) => /磁盘空间不足|disk is full|disk I\/O error/.test(String(error));

/** Runs one operation: lets Codex work on a phone's message, and stores the progress and the result. */
export class Run {
  private readonly timeline: Timeline;
  private readonly approvals = new Map<string, (decision: Decision) => void>();
  private runner: Runner | null = null;
  private turn: CodexTurn | null = null;
  private turnId: string | null = null;
  private codexThreadId: string | null = null;
  private lastActivity = Date.now();
  private ownsThread = false;
  private cancelled = false;
  private stalled = false;
  private submitted = false;
  private finished = false;
  private runningElsewhere = false;

  constructor(
    readonly operation: DispatchableOperation,
    private readonly startRunner: StartRunner,
    /** Whether the run may continue in a fork if another program has the Codex thread open. */
    private readonly mayFork: boolean,
  ) {
    this.timeline = new Timeline(operation.threadId, operation.operationId);
  }

  /** Runs the operation. Never throws. Returns whether the thread's next operation may start at once. */
  async execute(): Promise<boolean> {
    let succeeded = false;
    try {
      succeeded = await this.claimAndRun();
    } catch (error) {
      await this.recordFailure(error).catch((failure) => this.tell(failure));
    }
    await this.giveBack().catch((failure) => this.tell(failure));
    return succeeded;
  }

  /**
   * Makes one of the changes to the database with which a run ends. If the disk is full, tries again until it
   * has room. Otherwise, the thread would count as busy until Korvel is restarted.
   */
  private async whenDiskHasRoom(change: () => Promise<unknown>) {
    for (let told = false; ; told = true) {
      try {
        return await change();
      } catch (error) {
        // Without `ownsThread`, the operation hasn't started yet. The database still lists it as waiting, so
        // it is started again later.
        if (!this.ownsThread || !isDiskFull(error)) throw error;
        if (!told) this.tell(error);
      }
      // Stop Codex now, so that other programs can open the thread. If that fails, `giveBack` reports it.
      this.runner?.stop().catch(() => {});
      await pause(fullDiskPauseMs);
    }
  }

  /** Asks Codex to end the turn, and denies its open requests for permission. */
  async cancel() {
    this.cancelled = true;
    this.turn?.interrupt();
    const open = [...this.approvals.keys()].map((approvalId) =>
      // If this fails, only report the error, because the user may have answered the request at the same
      // moment.
      this.decide(approvalId, "denied").catch(this.tell),
    );
    await Promise.all([this.timeline.record("operation.cancel_requested"), ...open]);
  }

  isAsking = (approvalId: string) => this.approvals.has(approvalId);

  /** Stores the user's answer to a request for permission, and passes it on to Codex. */
  async decide(approvalId: string, decision: Decision) {
    const approval = publishApproval(await call("zelvo_resolve_approval", { approvalId, decision }));
    this.approvals.get(approvalId)?.(decision);
    return approval;
  }

  private async claimAndRun(): Promise<boolean> {
    const { threadId, operationId, billingScopeId, runtimeCwd } = this.operation;
    // Read the id of the Codex thread again: an earlier operation may have created the thread in the
    // meantime.
    this.codexThreadId = (await call("zelvo_thread_execution_context", { threadId })).codexThreadId;
    const ownership = await call("zelvo_ownership", { threadId });
    // Go on if another program has the Codex thread open but isn't working on it: `runTurnWithRetries` waits
    // until the thread is closed, or forks it.
    const isFree =
      ownership.owner === "idle" || (ownership.owner === "local_external" && !(await this.worksElsewhere()));
    if (!isFree) throw new OwnerUnavailable(ownership.owner);
    await changeThreadOwner(ownership, "zelvo", "operation_running");
    this.ownsThread = true;
    const claimed = await call("zelvo_claim_operation_for_run", { operationId });
    // Stop if the operation was cancelled or started in the meantime.
    if (!claimed) return true;
    publish({ kind: "operation", operation: claimed });
    await this.timeline.record("operation.running");

    const runner = (this.runner = await this.startRunner({ billingScopeId }));
    // Don't send phones Codex's warnings about its configuration, because they name files on this computer.
    // Remember their texts, because Codex sends the same texts again as ordinary warnings.
    const aboutConfiguration = new Set<string>();
    runner.client.onNormalized((event) => {
      this.lastActivity = Date.now();
      if (event.type === "notice") {
        const { id, message } = event;
        if (id === "configWarning" || id === "deprecationNotice") aboutConfiguration.add(message);
        if (aboutConfiguration.has(message)) return;
      }
      const { type, ...payload } = event;
      this.timeline.note(`codex.${type}`, payload);
    });
    runner.client.onApproval((request) => this.ask(request));
    const watching = setInterval(() => void this.lookForStall(runner, runtimeCwd), lookForStallMs);
    try {
      const result = await this.runTurnWithRetries(runner);
      this.finished = true;
      await this.recordSuccess(result);
    } finally {
      clearInterval(watching);
    }
    return !this.cancelled;
  }

  /**
   * Runs the turn. If another program has the Codex thread open, tries again for ten seconds. After that,
   * continues in a fork of the thread if the user allows that.
   */
  private async runTurnWithRetries(runner: Runner): Promise<TurnResult> {
    let latest: number | null = null;
    let pauseMs = 150;
    let forked = false;
    for (;;) {
      if (this.cancelled) throw new NeverBegun();
      try {
        return await this.runTurn(runner);
      } catch (error) {
        if (
          !this.submitted &&
          (isEmptyThread(error) || (isMissingThread(error) && !(await this.wasSaved())))
        ) {
          this.codexThreadId = null;
          continue;
        }
        if (this.submitted || !isWriterConflict(error)) throw error;
        if (latest === null) {
          latest = Date.now() + writerLimitMs;
          await this.noteOtherWriter();
        }
        if (Date.now() < latest) {
          await pause(pauseMs);
          pauseMs = Math.min(2 * pauseMs, 1_000);
          continue;
        }
        this.runningElsewhere = await this.worksElsewhere();
        if (this.runningElsewhere || !this.mayFork || forked || !(await this.fork(runner))) throw error;
        forked = true;
      }
    }
  }

  /** Returns whether Codex is working on the thread for another program on this computer. */
  private async worksElsewhere(): Promise<boolean> {
    const { codexThreadId } = this;
    return codexThreadId !== null && (await call("zelvo_codex_thread_running", { codexThreadId }));
  }

  private runTurn(runner: Runner): Promise<TurnResult> {
    const { threadId, prompt, runtimeCwd, attachmentPaths, model, effort } = this.operation;
    this.turn = new CodexTurn(runner.client);
    return this.turn.run(prompt, {
      threadId: this.codexThreadId,
      cwd: runtimeCwd,
      imagePaths: attachmentPaths,
      model,
      effort,
      timeoutMs: turnLimitMs,
      rejectOnClose: true,
      onThreadStarted: async (codexThreadId) => {
        if (this.codexThreadId) return;
        const known = await call("zelvo_thread_execution_context", { threadId });
        const bind = known.codexThreadId ? "zelvo_rebind_codex_thread_after_fork" : "zelvo_bind_codex_thread";
        await call(bind, { threadId, codexThreadId });
        this.codexThreadId = codexThreadId;
      },
      onTurnSubmitted: async (turnId) => {
        this.submitted = true;
        this.turnId = turnId;
        const ownership = await call("zelvo_ownership", { threadId });
        if (ownership.owner === "local_external")
          await changeThreadOwner(ownership, "zelvo", "operation_running");
        else if (ownership.owner !== "zelvo") throw new OwnerUnavailable(ownership.owner);
        await this.showState();
      },
    });
  }

  /**
   * Returns whether Codex has ever saved this thread. Called if Codex can't find the thread. If Codex has saved
   * it, the user must have deleted it. If not, a new thread can replace it.
   */
  private async wasSaved(): Promise<boolean> {
    const { threadId } = this.operation;
    let turnIsSaved = true;
    for (let afterSeq = 0; ;) {
      const input = { threadId, epoch: null, afterSeq, limit: 500, maxBytes: null };
      const { events, endSeq, hasNewer } = await call("zelvo_timeline_page", { input, projects: [] });
      for (const { kind, payload } of events) {
        if (kind === "operation.running") turnIsSaved = true;
        // While the disk is full, Codex completes turns that it can't save.
        if (kind === "codex.notice" && isSavingFailure(payload)) turnIsSaved = false;
        if (kind === "operation.succeeded" && turnIsSaved) return true;
      }
      if (!hasNewer || !events.length) return false;
      afterSeq = endSeq;
    }
  }

  private async noteOtherWriter() {
    const ownership = await call("zelvo_ownership", { threadId: this.operation.threadId });
    await changeThreadOwner(ownership, "local_external", "local_writer_active");
    await this.timeline.record("ownership.waiting", { reasonCode: "local_writer_releasing" });
  }

  /** Forks the Codex thread, so that the operation continues in the copy. Returns false if that fails. */
  private async fork({ client }: Runner): Promise<boolean> {
    const { threadId } = this.operation;
    const sourceThreadId = this.codexThreadId!;
    let stopListening = () => {};
    // If the connection breaks, Codex's response never arrives.
    const closed = new Promise<never>((_, reject) => {
      stopListening = client.onClose((code, reason) =>
        reject(new Error(`transport closed (${closeText(code, reason)})`)),
      );
    });
    try {
      const forkedThreadId = await Promise.race([client.forkThread(sourceThreadId), closed]);
      await call("zelvo_rebind_codex_thread_after_fork", { threadId, codexThreadId: forkedThreadId });
      this.codexThreadId = forkedThreadId;
      await this.timeline.record("thread.forked", {
        sourceThreadId,
        forkedThreadId,
        reasonCode: "local_writer_still_active",
      });
      await changeThreadOwner(await call("zelvo_ownership", { threadId }), "zelvo", "operation_running");
      return true;
    } catch (error) {
      this.tell(error);
      await this.timeline.record("thread.fork_failed", { sourceThreadId });
      return false;
    } finally {
      stopListening();
    }
  }

  /** Asks the user whether Codex may do something. Without an answer within two minutes, it may not. */
  private async ask({ kind, summary, command, cwd, files, reason }: ApprovalRequest): Promise<Decision> {
    const { operationId } = this.operation;
    const approvalId = crypto.randomUUID();
    if (this.cancelled) return "denied";
    const decided = new Promise<Decision>((resolve) => this.approvals.set(approvalId, resolve));
    let timer: ReturnType<typeof setTimeout> | undefined;
    let decision: Decision = "denied";
    try {
      await this.timeline.record("approval.pending", { kind, summary });
      await this.showState();
      const request = { kind, summary, command, cwd, files, reason };
      const expiresAt = Date.now() + approvalLimitMs;
      const input = { approvalId, operationId, request, expiresAt };
      publishApproval(await call("zelvo_create_approval", { input }));
      timer = setTimeout(() => void this.expire(approvalId), approvalLimitMs);
      // Deny the request if the user has cancelled the operation while the request was being stored.
      if (this.cancelled) await this.decide(approvalId, "denied");
      decision = await decided;
    } catch (error) {
      // Deny the request if the user couldn't be asked.
      this.tell(error);
    } finally {
      clearTimeout(timer);
      this.approvals.delete(approvalId);
    }
    await this.timeline.record("approval.resolved", { decision });
    await this.showState();
    return decision;
  }

  private async expire(approvalId: string) {
    const approval = await call("zelvo_expire_approval", { approvalId }).then(publishApproval, (error) => {
      this.tell(error);
      return null;
    });
    // Use the stored answer, because the user may have approved the request just before it expired.
    this.approvals.get(approvalId)?.(approval?.state === "approved" ? "approved" : "denied");
  }

  private showState() {
    return changeOperationState({
      operationId: this.operation.operationId,
      deliveryState: "delivered",
      effectState: "possible",
      codexTurnId: this.turnId,
      state: this.approvals.size > 0 ? "waiting_approval" : "running",
    });
  }

  private failedPings = 0;

  /** Stops Codex if it has been silent for minutes and doesn't answer two pings in a row. */
  private async lookForStall(runner: Runner, folder: string) {
    const silentMs = Date.now() - this.lastActivity;
    if (silentMs < quietMs || this.stalled) return;
    const answers = await succeeds(runner.ping(folder));
    this.failedPings = answers ? 0 : this.failedPings + 1;
    if (this.failedPings < 2 || this.stalled) return;
    this.stalled = true;
    const probeFailures = this.failedPings;
    this.timeline.record("runner.stalled", { silentMs, probeFailures }).catch(this.tell);
    await runner.stop().catch(this.tell);
  }

  private async recordSuccess({ images, interrupted }: TurnResult) {
    const { operationId } = this.operation;
    const artifactIds: string[] = [];
    for (const base64 of images.slice(0, mostImages)) {
      const artifact = await call("zelvo_register_generated_artifact", { input: { operationId, base64 } });
      artifactIds.push(artifact.artifactId);
      publish({ kind: "artifact", artifact });
    }
    await this.timeline.settled();
    const state = interrupted || this.cancelled ? "cancelled" : "succeeded";
    await this.timeline.record(`operation.${state}`, { interrupted, artifactIds });
    await changeOperationState({ operationId, deliveryState: "delivered", effectState: "confirmed", state });
  }

  private async recordFailure(error: unknown) {
    const { operationId } = this.operation;
    if (error instanceof NeverBegun)
      return this.whenDiskHasRoom(() => recordCancelled(this.timeline, operationId));
    this.tell(error);
    const { delivery, effect, state, reasonCode, message } = outcomeOf({
      owner: error instanceof OwnerUnavailable && !this.submitted ? error.owner : null,
      writerConflict: !this.submitted && isWriterConflict(error),
      runningElsewhere: this.runningElsewhere,
      stalled: this.stalled,
      submitted: this.submitted,
      finished: this.finished,
    });
    // Store the operation's end even if it can't be written to the timeline.
    const record = () => this.timeline.record(`operation.${state}`, { reasonCode, message });
    await this.whenDiskHasRoom(record).catch(this.tell);
    await this.whenDiskHasRoom(() =>
      changeOperationState({ operationId, deliveryState: delivery, effectState: effect, state }),
    );
  }

  private async giveBack() {
    const stopped = await this.runner?.stop().then(
      () => true,
      (error) => (this.tell(error), false),
    );
    if (!this.ownsThread) return;
    await this.whenDiskHasRoom(async () => {
      const ownership = await call("zelvo_ownership", { threadId: this.operation.threadId });
      if (stopped === false) await changeThreadOwner(ownership, "unknown", "runner_stop_not_confirmed");
      else if (
        ownership.owner === "zelvo" ||
        (ownership.owner === "local_external" && !this.runningElsewhere)
      )
        await changeThreadOwner(ownership, "idle");
    });
  }

  private tell = reportFrom("zelvo.run");
}

/** Stores that an operation was cancelled before Codex got its message. */
export async function recordCancelled(timeline: Timeline, operationId: string) {
  await timeline.record("operation.cancelled", { beforeEffect: true });
  await changeOperationState({
    operationId,
    deliveryState: "accepted",
    effectState: "none",
    state: "cancelled",
  });
}
