import type {
  ApprovalRecord,
  DispatchableOperation,
  OperationRecord,
  OwnershipRecord,
  TimelineRecord,
} from "../src/native/contract";
import { type Members, membersOf } from "../src/json";
import { AppServerClient } from "../src/zelvo/appServer/client";
import type { Transport } from "../src/zelvo/appServer/transport";
import type { Runner } from "../src/zelvo/runner";
import type { FakeBridge } from "./fakeBridge";

const states = ["queued", "waiting_resource"];

/**
 * Replaces the database of operations that phones have requested. Has the commands that the page uses, but
 * doesn't check whether a change is allowed.
 */
export class FakeZelvo {
  readonly operations: DispatchableOperation[] = [];
  readonly events: TimelineRecord[] = [];
  readonly approvals = new Map<string, ApprovalRecord>();
  readonly owners = new Map<string, OwnershipRecord>();
  readonly codexThreads = new Map<string, string>();
  /** Called before a permission request from Codex is stored. */
  beforeApproval: () => unknown = () => {};
  /** While this is set, new events and changes of operations and owners fail. */
  diskIsFull = false;

  constructor(bridge: FakeBridge) {
    const at = () => ({ createdAt: Date.now(), updatedAt: Date.now() });
    const operation = (id: string) => this.operations.find(({ operationId }) => operationId === id)!;
    const approval = (id: string, state: string) => {
      const known = this.approvals.get(id)!;
      if (known.state === "pending") Object.assign(known, { state });
      return known;
    };
    bridge
      .answer("zelvo_stop_all_runners", () => null)
      .answer("zelvo_store_initialize", () => ({ schemaVersion: 8, path: "" }))
      .answer("zelvo_reconcile_after_restart", () => 0)
      .answer("zelvo_dispatchable_operations", () =>
        this.operations.filter(({ state }) => states.includes(state)),
      )
      .answer("zelvo_recoverable_operations", () =>
        this.operations.filter(({ state }) => !["succeeded", "failed", "cancelled"].includes(state)),
      )
      .answer("zelvo_find_operation_by_client", ({ clientOperationId }) => {
        const known = this.operations.find((other) => other.clientOperationId === clientOperationId);
        return known ? { ...known, duplicate: true } : null;
      })
      .answer("zelvo_thread_for_codex_thread", () => null)
      .answer("zelvo_prepare_workspace", ({ input }) => ({
        workspaceId: "w1",
        projectId: input.projectId,
        kind: "shared_local",
        rootRef: input.projectPath,
        repoFingerprint: null,
        runtimeCwd: input.projectPath,
        manifestPath: "",
        baseCommit: null,
        snapshotFiles: 0,
        snapshotBytes: 0,
        reused: false,
      }))
      .answer("zelvo_accept_turn", ({ input }) => {
        const accepted: DispatchableOperation = {
          operationId: `op-${input.clientOperationId}`,
          deliveryState: "accepted",
          effectState: "none",
          state: "queued",
          codexTurnId: null,
          duplicate: false,
          ...input,
          ...at(),
        };
        this.operations.push(accepted);
        this.append(input.threadId, accepted.operationId, "user.message", { text: input.prompt });
        return accepted;
      })
      .answer("zelvo_timeline_event_for_operation", ({ operationId }) =>
        this.events.find((event) => event.operationId === operationId)!,
      )
      // Return only two events at once, because the real database may also return fewer than requested.
      .answer("zelvo_timeline_page", ({ input: { threadId, afterSeq } }) => {
        const later = this.events.filter((event) => event.threadId === threadId && event.seq > afterSeq!);
        const events = later.slice(0, 2);
        const endSeq = events.at(-1)?.seq ?? afterSeq!;
        const hasNewer = later.length > events.length;
        return { threadId, epoch: "e1", verdict: "ok", startSeq: afterSeq!, endSeq, events, hasNewer };
      })
      .answer("zelvo_append_timeline_event", ({ input: { threadId, operationId, kind, payload } }) =>
        this.append(threadId, operationId, kind, payload),
      )
      .answer("zelvo_claim_operation_for_run", ({ operationId }) => {
        const wanted = operation(operationId);
        return states.includes(wanted.state) ? Object.assign(wanted, { state: "running" }) : null;
      })
      .answer("zelvo_transition_operation", ({ input: { operationId, codexTurnId, ...change } }) => {
        this.checkDisk();
        const known = operation(operationId);
        return Object.assign(known, change, codexTurnId && { codexTurnId }) as OperationRecord;
      })
      .answer("zelvo_ownership", ({ threadId }) => this.owner(threadId))
      .answer(
        "zelvo_transition_ownership",
        ({ input: { threadId, expectedGeneration, owner, reasonCode } }) => {
          this.checkDisk();
          const { generation } = this.owner(threadId);
          if (generation !== expectedGeneration) throw "owner_generation_conflict";
          const next = { threadId, owner, generation: generation + 1, reasonCode };
          this.owners.set(threadId, next);
          return next;
        },
      )
      .answer("zelvo_thread_execution_context", ({ threadId }) => ({
        threadId,
        codexThreadId: this.codexThreads.get(threadId) ?? null,
        runtimeCwd: "/w",
        billingScopeId: "personal",
      }))
      .answer("zelvo_bind_codex_thread", ({ threadId, codexThreadId }) => {
        this.codexThreads.set(threadId, codexThreadId);
        return null;
      })
      .answer("zelvo_rebind_codex_thread_after_fork", ({ threadId, codexThreadId }) => {
        this.codexThreads.set(threadId, codexThreadId);
        return null;
      })
      .answer("zelvo_codex_thread_running", () => false)
      .answer("zelvo_create_approval", async ({ input }) => {
        const { threadId } = operation(input.operationId);
        await this.beforeApproval();
        const created: ApprovalRecord = { ...input, threadId, state: "pending", decision: null, ...at() };
        this.approvals.set(input.approvalId, created);
        return created;
      })
      .answer("zelvo_resolve_approval", ({ approvalId, decision }) => approval(approvalId, decision))
      .answer("zelvo_expire_approval", ({ approvalId }) => approval(approvalId, "expired"))
      .answer("zelvo_register_generated_artifact", ({ input }) => ({
        artifactId: "a1",
        threadId: operation(input.operationId).threadId,
        operationId: input.operationId,
        kind: "image",
        name: "a.png",
        mime: "image/png",
        size: 1,
        digest: "sha256:0",
      }));
  }

  owner = (threadId: string): OwnershipRecord =>
    this.owners.get(threadId) ?? { threadId, owner: "idle", generation: 0, reasonCode: null };

  state = (clientOperationId: string) =>
    this.operations.find((operation) => operation.clientOperationId === clientOperationId)?.state;

  /** Returns the kinds of a thread's events, without those that Codex itself has sent. */
  kinds = (threadId: string) =>
    this.events
      .filter((event) => event.threadId === threadId && !event.kind.startsWith("codex."))
      .map(({ kind }) => kind);

  private checkDisk() {
    if (this.diskIsFull) throw "提交 operation 状态失败：database or disk is full";
  }

  private append(threadId: string, operationId: string | null, kind: string, payload: unknown) {
    this.checkDisk();
    const seq = this.events.filter((event) => event.threadId === threadId).length + 1;
    const event = { threadId, epoch: "e1", seq, operationId, kind, payload, createdAt: Date.now() };
    this.events.push(event);
    return event;
  }
}

/** A fake Codex process for one run, controlled by the test. */
export class FakeRunner implements Runner {
  readonly client: AppServerClient;
  /** What the page has sent to Codex. */
  readonly requests: { method: string; params: Members }[] = [];
  stopped = false;
  answersPings = true;
  private readonly transport: Transport;

  /** `refuse` returns the error text for requests with this method, or null to accept them. */
  constructor(private readonly refuse: (method: string) => string | null = () => null) {
    this.transport = {
      send: (text) => void Promise.resolve().then(() => this.answer(JSON.parse(text))),
      close: () => {},
      onText: () => {},
      onClose: () => {},
    };
    this.client = new AppServerClient(this.transport);
  }

  tell = (method: string, params: object, id?: number) =>
    this.transport.onText(JSON.stringify({ method, id, params: { threadId: "codex-1", ...params } }));

  finish = (status = "completed") => this.tell("turn/completed", { turn: { id: "turn-1", status } });

  ping = () => (this.answersPings ? Promise.resolve() : Promise.reject(new Error("silent")));

  async stop() {
    this.stopped = true;
    this.transport.onClose(1006, "");
  }

  private answer({ id, method, params, result }: Members) {
    if (typeof method !== "string")
      return void this.requests.push({ method: "answer", params: membersOf(result) });
    this.requests.push({ method, params: membersOf(params) });
    if (id === undefined) return;
    const refusal = this.refuse(method);
    if (this.stopped) return;
    const answers: Record<string, object> = {
      "thread/start": { thread: { id: "codex-1" } },
      "thread/fork": { thread: { id: "codex-1" } },
      "turn/start": { turn: { id: "turn-1" } },
    };
    const outcome = refusal ? { error: { message: refusal } } : { result: answers[method] ?? {} };
    this.transport.onText(JSON.stringify({ id, ...outcome }));
    if (method === "turn/interrupt") this.finish("interrupted");
  }
}
