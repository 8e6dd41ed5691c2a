import { reportFrom } from "../account/reporter";
import { t } from "../i18n";
import { call } from "../native";
import type {
  CodexProjectInput,
  DispatchableOperation,
  OperationRecord,
  OwnershipRecord,
} from "../native/contract";
import { workspaceId } from "../session/session";
import { oneByOne } from "../waiting";
import { publish } from "./changes";
import { tellOfDamage } from "./damage";
import { recheckOwnership } from "./ownership";
import { type Project, scratchId } from "./projects";
import { type Decision, recordCancelled, Run } from "./run";
import type { StartRunner } from "./runner";
import { runnerLimit, Scheduler } from "./scheduler";
import { changeOperationState, publishApproval } from "./store";
import { Timeline } from "./timeline";

/** One message from a phone. */
export interface TurnRequest {
  clientOperationId: string;
  deviceId: string;
  project: Project;
  threadId: string | null;
  codexThreadId: string | null;
  prompt: string;
  artifactIds: string[];
  attachmentPaths: string[];
  model: string | null;
  effort: string | null;
  mayFork: boolean;
}

const rescheduleMs = 30_000;

/** Stores every message from a phone, and makes sure that Codex works on it, even if Korvel is restarted. */
export class Coordinator {
  readonly scheduler: Scheduler;
  private readonly forkable = new Set<string>();
  private prepared: Promise<unknown> | null = null;
  private readonly probing = new Set<string>();
  private readonly inTurn = oneByOne();
  private timer: ReturnType<typeof setInterval> | undefined;

  constructor(
    private readonly startRunner: StartRunner,
    private readonly projects: () => CodexProjectInput[],
    /**
     * Returns whether an operation may run: the signed-in user must have authorized the phone that requested
     * it, and must allow phones to work in the operation's project.
     */
    private readonly isAllowed: (operation: DispatchableOperation) => boolean,
  ) {
    this.scheduler = new Scheduler(runnerLimit(navigator.hardwareConcurrency), {
      isAllowed,
      start: (operation) => {
        const mayFork = this.forkable.delete(operation.operationId);
        return new Run(operation, this.startRunner, mayFork);
      },
      onWaiting: ({ operationId }) =>
        void changeOperationState({
          operationId,
          deliveryState: "accepted",
          effectState: "none",
          state: "waiting_resource",
        }).catch(tell),
      onCancelled: ({ threadId, operationId }) =>
        recordCancelled(new Timeline(threadId, operationId), operationId),
    });
  }

  async start() {
    await this.prepare();
    this.scheduler.reopen();
    await this.schedule();
    const again = () => void this.schedule().catch((error) => tell(t("zelvo.scheduleFailed", { error })));
    clearInterval(this.timer);
    this.timer = setInterval(again, rescheduleMs);
  }

  async stop() {
    clearInterval(this.timer);
    await this.scheduler.close();
    await call("zelvo_stop_all_runners");
  }

  /** Cancels all operations of a phone that the user has removed. */
  async cancelAllFrom(deviceId: string) {
    await this.prepare();
    // `submit` may be storing another message from this phone right now. Wait until it has finished, so that
    // the message is cancelled too.
    const unfinished = await this.inTurn(() => call("zelvo_recoverable_operations"));
    // Cancel the newest operation first: otherwise, each cancellation would let the next one start.
    for (const operation of unfinished.filter((operation) => operation.deviceId === deviceId).reverse())
      await this.cancel(operation.operationId, deviceId, operation.clientOperationId).catch(tell);
  }

  private prepare() {
    return (this.prepared ??= prepare().catch((error) => {
      this.prepared = null;
      throw error;
    }));
  }

  /**
   * Stores a phone's message as an operation, which runs as soon as possible. If the phone repeats a message,
   * returns the existing operation.
   */
  submit(turn: TurnRequest): Promise<OperationRecord> {
    return this.inTurn(() => this.accept(turn));
  }

  private async accept(turn: TurnRequest): Promise<OperationRecord> {
    const { clientOperationId, deviceId, project, codexThreadId, mayFork, ...request } = turn;
    const known = await call("zelvo_find_operation_by_client", { deviceId, clientOperationId });
    if (known) return known;
    const bound = codexThreadId && (await call("zelvo_thread_for_codex_thread", { codexThreadId }));
    const threadId = turn.threadId ?? (bound || crypto.randomUUID());
    const workspace = await call("zelvo_prepare_workspace", {
      input: {
        threadId,
        projectId: project.id,
        projectPath: project.path,
        scratch: project.id === scratchId,
        codexThreadId,
      },
    });
    const place = {
      threadId,
      projectId: project.id,
      workspaceId: workspace.workspaceId,
      workspaceKind: workspace.kind,
      rootRef: workspace.rootRef,
      repoFingerprint: workspace.repoFingerprint,
      runtimeCwd: workspace.runtimeCwd,
    };
    const adopts = codexThreadId !== null && !bound;
    if (adopts) {
      const projects = this.projects();
      if (!projects.length) throw new Error(t("zelvo.noProjects"));
      await call("zelvo_adopt_codex_thread", { input: { ...place, codexThreadId, projects } });
    }
    // If an operation has failed, others in the same thread may wait behind it. Storing the new message
    // cancels them, so list them now. Below, phones are told which operations were cancelled.
    const waiting = await call("zelvo_recoverable_operations").then(
      (unfinished) => unfinished.filter((other) => other.threadId === threadId),
      () => [],
    );
    let operation: OperationRecord;
    try {
      const billingScopeId = workspaceId.get();
      operation = await call("zelvo_accept_turn", {
        input: { ...request, ...place, codexThreadId, clientOperationId, deviceId, billingScopeId },
      });
    } catch (error) {
      if (adopts) await call("zelvo_release_adopted_codex_thread", { threadId }).catch(tell);
      throw error;
    }
    if (operation.duplicate) return operation;
    const { operationId } = operation;
    if (mayFork) this.forkable.add(operationId);
    for (const { deviceId, clientOperationId } of waiting) {
      const other = await call("zelvo_find_operation_by_client", { deviceId, clientOperationId }).catch(tell);
      if (other?.state === "cancelled") publish({ kind: "operation", operation: other });
    }
    const event = await call("zelvo_timeline_event_for_operation", { operationId, kind: "user.message" });
    if (event) publish({ kind: "event", event });
    // If this fails, only report the error, because the message is already stored and `schedule` is called
    // again later.
    this.schedule().catch(tell);
    return operation;
  }

  /**
   * Cancels an operation, even if it waits behind a failed one. Returns "queued" if the operation hadn't
   * started yet, "active" if it was running, and "not_found" if there was nothing to cancel.
   */
  async cancel(operationId: string, deviceId: string, clientOperationId: string) {
    const cancelled = await this.scheduler.cancel(operationId);
    // Schedule the operations that waited behind the cancelled one.
    if (cancelled === "queued") this.schedule().catch(tell);
    if (cancelled !== "not_found") return cancelled;
    const known = await call("zelvo_find_operation_by_client", { deviceId, clientOperationId });
    if (known?.operationId !== operationId || !["queued", "waiting_resource"].includes(known.state))
      return cancelled;
    await recordCancelled(new Timeline(known.threadId, operationId), operationId);
    return "queued";
  }

  async resolveApproval(approvalId: string, decision: Decision) {
    const run = this.scheduler.runs().find((run) => run.isAsking(approvalId));
    if (run) return run.decide(approvalId, decision);
    return publishApproval(await call("zelvo_resolve_approval", { approvalId, decision }));
  }

  /** Runs the operations that wait behind a failed one. */
  async resumeQueue(threadId: string, blockerOperationId: string) {
    await call("zelvo_resume_thread_queue", { threadId, blockerOperationId });
    this.schedule().catch(tell);
  }

  async recheck(threadId: string, generation: number) {
    const known = await call("zelvo_ownership", { threadId });
    if (known.generation !== generation || this.scheduler.isRunning(threadId)) return known;
    return recheckOwnership(known, this.startRunner);
  }

  /**
   * Hands all operations that may run to the scheduler. Others wait until their user signs in again, or
   * allows their project again.
   */
  async schedule() {
    const ready = await call("zelvo_dispatchable_operations");
    const operations = ready.filter(this.isAllowed);
    for (const threadId of new Set(operations.map((operation) => operation.threadId))) {
      if (this.probing.has(threadId)) continue;
      const waiting = operations.filter((operation) => operation.threadId === threadId);
      const known = await call("zelvo_ownership", { threadId });
      const free = known.owner === "idle" || known.owner === "zelvo" || this.scheduler.isRunning(threadId);
      if (free) this.scheduler.enqueue(waiting);
      else void this.probe(known, waiting);
    }
  }

  /**
   * Checks whether another program has the thread open, and stores the result. Then hands the thread's
   * operations to the scheduler. Don't await this, because the check takes seconds.
   */
  private async probe(known: OwnershipRecord, waiting: DispatchableOperation[]) {
    this.probing.add(known.threadId);
    await recheckOwnership(known, this.startRunner).catch(tell);
    this.probing.delete(known.threadId);
    this.scheduler.enqueue(waiting);
  }
}

/**
 * Runs once after each load of the page. Stops Codex processes that were started before that, because the
 * page can't receive their output any more.
 */
async function prepare() {
  await call("zelvo_stop_all_runners");
  const { setAside } = await call("zelvo_store_initialize");
  if (setAside) void tellOfDamage(setAside);
  await call("zelvo_reconcile_after_restart");
}

const tell = reportFrom("zelvo.coordinator");
