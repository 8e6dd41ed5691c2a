import { t } from "../i18n";
import type { DispatchableOperation } from "../native/contract";
import { Watched } from "../watched";
import { log } from "./log";
import type { Run } from "./run";

interface Snapshot {
  maxConcurrentRunners: number;
  activeRunners: number;
  activeThreadIds: string[];
  queuedByThread: Record<string, number>;
}

interface Callbacks {
  /** Called before each start, because the user may just have removed the phone or excluded the project. */
  isAllowed: (operation: DispatchableOperation) => boolean;
  start: (operation: DispatchableOperation) => Run;
  /** Called when an operation must wait because too many others are running. */
  onWaiting: (operation: DispatchableOperation) => void;
  /** Called when an operation was cancelled before its start. */
  onCancelled: (operation: DispatchableOperation) => Promise<void>;
}

/**
 * Returns how many operations may run at once: half the processors, since each Codex starts other programs.
 */
export const runnerLimit = (processors: number | undefined) =>
  Math.max(2, Math.min(6, Math.floor((processors || 4) / 2)));

/** Runs the operations of a thread one after the other, and different threads at the same time. */
export class Scheduler {
  readonly state: Watched<Snapshot>;
  private readonly queues = new Map<string, DispatchableOperation[]>();
  private readonly running = new Map<string, Run>();
  private readonly toldToWait = new Set<string>();
  private open = true;

  constructor(
    private readonly limit: number,
    private readonly callbacks: Callbacks,
  ) {
    if (!Number.isInteger(limit) || limit < 2) throw new Error(t("zelvo.tooFewRunners"));
    this.state = new Watched(this.snapshot());
  }

  /** Adds operations to the queues, except those that are already waiting or running. */
  enqueue(operations: DispatchableOperation[]) {
    if (!this.open) return;
    for (const operation of operations) {
      const { threadId, operationId } = operation;
      const queue = this.queues.get(threadId) ?? [];
      const known = [this.running.get(threadId)?.operation, ...queue];
      if (known.some((other) => other?.operationId === operationId)) continue;
      this.queues.set(threadId, [...queue, operation]);
    }
    this.pump();
  }

  isRunning = (threadId: string) => this.running.has(threadId);
  runs = () => [...this.running.values()];

  async cancel(operationId: string): Promise<"queued" | "active" | "not_found"> {
    const run = this.runs().find(({ operation }) => operation.operationId === operationId);
    if (run) {
      await run.cancel();
      return "active";
    }
    const waiting = [...this.queues.values()]
      .flat()
      .find((operation) => operation.operationId === operationId);
    if (!waiting) return "not_found";
    this.clearQueue(waiting.threadId);
    this.changed();
    await this.callbacks.onCancelled(waiting);
    return "queued";
  }

  /** Cancels the running operations. Starts no others until `reopen` is called. */
  async close() {
    this.open = false;
    this.queues.clear();
    this.changed();
    await Promise.allSettled(this.runs().map((run) => run.cancel()));
  }

  reopen() {
    this.open = true;
  }

  /**
   * Removes the thread's waiting operations from memory. The database keeps them, and those that are still
   * allowed to run are passed to `enqueue` again later.
   */
  private clearQueue(threadId: string) {
    this.queues.delete(threadId);
  }

  private pump() {
    for (const [threadId, [next, ...rest]] of [...this.queues]) {
      if (this.running.has(threadId)) continue;
      if (!this.callbacks.isAllowed(next!)) {
        this.clearQueue(threadId);
        continue;
      }
      if (this.running.size >= this.limit) {
        if (!this.toldToWait.has(next!.operationId)) this.callbacks.onWaiting(next!);
        this.toldToWait.add(next!.operationId);
        continue;
      }
      if (rest.length) this.queues.set(threadId, rest);
      else this.queues.delete(threadId);
      this.toldToWait.delete(next!.operationId);
      void this.run(next!);
    }
    this.changed();
  }

  private async run(operation: DispatchableOperation) {
    const { threadId } = operation;
    const run = this.callbacks.start(operation);
    this.running.set(threadId, run);
    log("task", t("zelvo.task.started", { n: this.running.size }));
    const mayFollow = await run.execute();
    this.running.delete(threadId);
    if (!mayFollow) this.clearQueue(threadId);
    const left = this.running.size;
    log("done", left ? t("zelvo.task.ended", { n: left }) : t("zelvo.task.allEnded"));
    this.pump();
  }

  private changed() {
    this.state.set(this.snapshot());
  }

  private snapshot = (): Snapshot => ({
    maxConcurrentRunners: this.limit,
    activeRunners: this.running.size,
    activeThreadIds: [...this.running.keys()],
    queuedByThread: Object.fromEntries([...this.queues].map(([threadId, queue]) => [threadId, queue.length])),
  });
}
