import { t } from "../../i18n";
import { listOf, type Members, membersOf, parseJson } from "../../json";
import { type CodexEvent, eventOf } from "./events";
import { type ApprovalRequest, approvals, defaultAnswer, describeApproval } from "./requests";
import type { Transport } from "./transport";

/** Thrown when Codex's app-server answers a request with an error. */
export class AppServerError extends Error {
  override name = "AppServerError";
  constructor(readonly error: Members) {
    super(typeof error.message === "string" ? error.message : "app-server error");
  }
}

type Listener = (params: Members, method: string) => void;
type Handler = (params: Members, method: string) => unknown;
type CloseListener = (code: number, reason: string) => void;

interface Pending {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

export interface ThreadOptions {
  cwd?: string | null;
  model?: string | null;
  modelProvider?: string | null;
  sandbox?: string | null;
}

export interface TurnInput {
  model?: string | null;
  effort?: string | null;
  approvalPolicy?: string | null;
  imagePaths?: string[];
}

// WebSocket close codes of a broken connection. After these, `end` doesn't reject unanswered requests: turns
// and forks learn of the broken connection from `onClose`, and pings have a time limit.
const brokenCodes = [1006, 1001, 0];

export const closeText = (code: number, reason: string) => (reason ? `${code} ${reason}` : `${code}`);

/** Speaks JSON-RPC with one Codex app-server. */
export class AppServerClient {
  private lastId = 0;
  private readonly pending = new Map<unknown, Pending>();
  private readonly listeners = new Map<string, Set<Listener>>();
  private readonly handlers = new Map<string, Handler>();
  private readonly closeListeners = new Set<CloseListener>();
  private initialised: Promise<void> | null = null;
  private closed: [code: number, reason: string] | null = null;

  constructor(
    private readonly transport: Transport,
    private readonly name = "korvel-zelvo",
  ) {
    transport.onText = (text) => this.receive(text);
    transport.onClose = (code, reason) => this.end(code, reason);
  }

  close() {
    this.transport.close();
  }

  request(method: string, params?: object): Promise<Members> {
    const id = ++this.lastId;
    return new Promise<unknown>((resolve, reject) => {
      this.pending.set(id, { resolve, reject });
      this.send({ id, method, params });
    }).then(membersOf);
  }

  notify(method: string, params: object = {}) {
    this.send({ method, params });
  }

  /** Sends the messages with which each connection must begin. Later calls only wait until that is done. */
  initialize(experimentalApi = false): Promise<void> {
    return (this.initialised ??= this.request("initialize", {
      clientInfo: { name: this.name, version: "1.0.0" },
      capabilities: { experimentalApi },
    }).then(() => this.notify("initialized")));
  }

  async startThread(options: ThreadOptions & { approvalPolicy?: string | null }): Promise<string> {
    const { approvalPolicy = null } = options;
    const answer = await this.request("thread/start", { ...threadFields(options), approvalPolicy });
    const { id, threadId, thread_id } = answer;
    const thread = membersOf(answer.thread).id ?? id ?? threadId ?? thread_id;
    if (typeof thread !== "string" || !thread) throw new Error(t("zelvo.codex.noThread"));
    return thread;
  }

  /** Opens a thread without loading its previous turns, because there may be many. */
  resumeThread(threadId: string, options: ThreadOptions) {
    return this.request("thread/resume", { threadId, ...threadFields(options), excludeTurns: true });
  }

  startTurn(threadId: string, text: string, options: TurnInput) {
    const { model, effort, approvalPolicy, imagePaths = [] } = options;
    const images = imagePaths.map((path) => ({ type: "localImage", path }));
    const input = [...images, { type: "text", text }];
    return this.request("turn/start", { threadId, input, model, effort, approvalPolicy });
  }

  async listThreads(options: { limit?: number; cursor?: string; cwd?: string; sourceKinds?: string[] } = {}) {
    const order = { sortKey: "recency_at", sortDirection: "desc" };
    const { data, nextCursor } = await this.request("thread/list", { limit: 30, ...options, ...order });
    return { threads: listOf(data), nextCursor };
  }

  async forkThread(threadId: string): Promise<string> {
    const answer = await this.request("thread/fork", { threadId, excludeTurns: true });
    const fork = membersOf(answer.thread).id ?? answer.threadId ?? answer.id;
    if (typeof fork !== "string" || !fork) throw new Error(t("zelvo.codex.noFork"));
    return fork;
  }

  readThread(threadId: string, includeTurns = true) {
    return this.request("thread/read", { threadId, includeTurns });
  }

  async readDirectory(path: string) {
    return listOf((await this.request("fs/readDirectory", { path })).entries);
  }

  getMetadata(path: string) {
    return this.request("fs/getMetadata", { path });
  }

  /** Listens to one kind of notification, or to all with "*", until the returned function is called. */
  on(method: string, listener: Listener): () => void {
    const known = this.listeners.get(method) ?? new Set();
    this.listeners.set(method, known.add(listener));
    return () => void known.delete(listener);
  }

  /** Makes `handler` answer all requests from the app-server that have this method. */
  handle(method: string, handler: Handler) {
    this.handlers.set(method, handler);
  }

  /** Calls `listener` with each event from Codex that phones show, until the returned function is called. */
  onNormalized(listener: (event: CodexEvent) => void): () => void {
    return this.on("*", (params, method) => {
      const event = eventOf(method, params);
      if (event) listener(event);
    });
  }

  /** Lets `decide` answer Codex's requests for the user's permission. */
  onApproval(decide: (request: ApprovalRequest) => Promise<"approved" | "denied">) {
    // When Codex asks to change files, it sends only the id of the item (the step of its work) that contains
    // the changes. The model's service chooses these ids, so several items of a thread may have the same id.
    // The user therefore sees the changes of all running items with that id. Codex applies each answer to the
    // newest request with that id. So if several are open, all are denied: a "yes" could allow the wrong one.
    const underWay = new Map<string, { of: string; changes: unknown[] }>();
    const newest = new Map<string, Members>();
    const idOf = ({ threadId }: Members, id: unknown) => JSON.stringify([threadId, id]);
    const follow = (params: Members, hasBegun: boolean) => {
      const { id, changes } = membersOf(params.item);
      const item = { of: idOf(params, id), changes: listOf(changes) };
      if (hasBegun) underWay.set(JSON.stringify(item), item);
      else underWay.delete(JSON.stringify(item));
    };
    this.on("item/started", (params) => follow(params, true));
    this.on("item/completed", (params) => follow(params, false));
    for (const [method, { answer }] of Object.entries(approvals))
      this.handle(method, async (params) => {
        const id = idOf(params, params.approvalId ?? params.itemId ?? params.callId);
        const isAlone = !newest.has(id);
        newest.set(id, params);
        if (!isAlone) return answer(false, params);
        try {
          const item = idOf(params, params.itemId);
          const changes = [...underWay.values()].flatMap(({ of, changes }) => (of === item ? changes : []));
          const request = await describeApproval(method, changes.length ? { changes, ...params } : params);
          const approved = request !== null && (await decide(request)) === "approved";
          return answer(approved && newest.get(id) === params, params);
        } finally {
          newest.delete(id);
        }
      });
  }

  /** Calls `listener` when the connection ends, or at once if it has already ended. */
  onClose(listener: CloseListener): () => void {
    if (this.closed) listener(...this.closed);
    this.closeListeners.add(listener);
    return () => void this.closeListeners.delete(listener);
  }

  private send(message: object) {
    this.transport.send(JSON.stringify({ jsonrpc: "2.0", ...message }));
  }

  private receive(text: string) {
    const message = membersOf(parseJson(text));
    const { id, method } = message;
    if (typeof method !== "string") return this.settle(message);
    const params = membersOf(message.params);
    // A request from the app-server. Its id has nothing to do with the ids of our requests.
    if (id !== undefined) return void this.answer(id, method, params);
    for (const name of [method, "*"])
      for (const listener of [...(this.listeners.get(name) ?? [])]) listener(params, method);
  }

  private settle({ id, result, error }: Members) {
    const request = this.pending.get(id);
    this.pending.delete(id);
    if (error) request?.reject(new AppServerError(membersOf(error)));
    else request?.resolve(result);
  }

  private async answer(id: unknown, method: string, params: Members) {
    try {
      const result = await (this.handlers.get(method) ?? defaultAnswer)(params, method);
      this.send({ id, result });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      this.send({ id, error: { code: -32000, message } });
    }
  }

  private end(code: number, reason: string) {
    this.closed = [code, reason];
    for (const listener of [...this.closeListeners]) listener(code, reason);
    if (brokenCodes.includes(code)) return;
    for (const { reject } of this.pending.values())
      reject(new Error(`transport closed (${closeText(code, reason)})`));
    this.pending.clear();
    this.initialised = null;
  }
}

const threadFields = ({ cwd = null, model = null, modelProvider = null, sandbox = null }: ThreadOptions) => ({
  cwd,
  model,
  modelProvider,
  sandbox,
});
