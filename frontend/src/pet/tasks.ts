import type {
  DesktopPetTaskPanelInput,
  DesktopPetThreadTitle,
  ProxyEvent,
  RolloutEvent,
} from "../native/contract";
import { t } from "../i18n";

// Codex's tasks are known from its rollout files, which record each turn, and from its requests to the proxy.

export type TaskState = "working" | "waiting" | "success" | "failure";
export type PetState = "idle" | TaskState;

interface Task {
  key: string;
  state: TaskState;
  title: string | null;
  threadHash: string | null;
  startedAtMs: number;
  updatedAtMs: number;
  /**
   * One of Codex's rollout files records this task. The file also records the task's end, so a request that
   * succeeds doesn't finish the task.
   */
  codexOwned: boolean;
}

type Kind =
  "task_started" | "task_progress" | "task_waiting" | "task_succeeded" | "task_failed" | "task_cancelled";

interface TaskEvent {
  kind: Kind;
  source: "codex" | "proxy";
  key: string;
  threadHash: string | null;
  atMs: number;
}

const states: Partial<Record<Kind, TaskState>> = {
  task_waiting: "waiting",
  task_succeeded: "success",
  task_failed: "failure",
};

const celebrationMs = 4_500;
const finishedStayMs = 5 * 60_000;

/** The kinds of requests that Codex makes for itself, not for a task of the user. */
const sideKinds = [
  ...["prewarm", "memory", "memory_consolidation", "compact", "compaction"],
  ...["review", "collab_spawn", "thread_spawn"],
];

const keyOf = (threadHash: string) => `thread:${threadHash}`;

/** Codex's tasks, as the pet and its panel show them. */
export class Tasks {
  private readonly tasks = new Map<string, Task>();
  private readonly titles = new Map<string, DesktopPetThreadTitle>();
  private readonly requests = new Map<number, { counts: boolean; threadHash: string | null }>();
  private celebrated: { state: TaskState; untilMs: number } | null = null;

  learnTitles(titles: DesktopPetThreadTitle[]) {
    for (const title of titles) this.titles.set(title.threadHash, title);
  }
  knowsTitle = (threadHash: string) => this.titles.has(threadHash);

  fromCodex({ kind, threadHash, atMs }: RolloutEvent) {
    const kinds = {
      task_started: "task_started",
      task_completed: "task_succeeded",
      task_failed: "task_failed",
      task_aborted: "task_cancelled",
    } as const;
    this.apply({ kind: kinds[kind], source: "codex", key: keyOf(threadHash), threadHash, atMs });
  }

  fromProxy(event: ProxyEvent) {
    let request = this.requests.get(event.id);
    if (!request) {
      if (!event.path) return;
      const counts =
        event.path.replace(/\/+$/, "").endsWith("/responses") && !sideKinds.includes(event.requestKind ?? "");
      request = { counts, threadHash: event.threadHash };
      this.requests.set(event.id, request);
    }
    request.threadHash ??= event.threadHash;
    if (event.kind === "end") this.requests.delete(event.id);
    if (!request.counts) return;

    const { threadHash } = request;
    const key = threadHash ? keyOf(threadHash) : `proxy:${event.id}`;
    if (threadHash && !this.tasks.has(key)) return;
    const succeeded = !event.error && event.status !== null && event.status >= 200 && event.status < 400;
    const kind =
      event.kind === "start"
        ? "task_started"
        : event.kind !== "end"
          ? "task_progress"
          : succeeded
            ? "task_succeeded"
            : "task_failed";
    this.apply({ kind, source: "proxy", key, threadHash, atMs: event.atMs });
  }

  private apply({ kind, source, key, threadHash, atMs }: TaskEvent) {
    const known = this.tasks.get(key);
    if (known && atMs < known.updatedAtMs) return;
    if (kind === "task_cancelled") return void this.tasks.delete(key);

    const codexOwned = source === "codex" || known?.codexOwned === true;
    const state =
      (source === "proxy" && codexOwned && kind === "task_succeeded" ? null : states[kind]) ?? "working";
    const isNewRun = !known || (kind === "task_started" && known.state !== "working");
    this.tasks.set(key, {
      key,
      state,
      threadHash,
      codexOwned,
      title: known?.title ?? null,
      startedAtMs: isNewRun ? atMs : known.startedAtMs,
      updatedAtMs: atMs,
    });
    if (state === "success" || state === "failure")
      this.celebrated = { state, untilMs: atMs + celebrationMs };
  }

  dismiss = (key: string) => void this.tasks.delete(key);

  /** Returns the state that the pet shows at this time. */
  stateAt(nowMs: number): PetState {
    if (this.celebrated && nowMs < this.celebrated.untilMs) return this.celebrated.state;
    const all = [...this.tasks.values()].map(({ state }) => state);
    return all.includes("waiting") ? "waiting" : all.includes("working") ? "working" : "idle";
  }

  /**
   * Returns how many milliseconds remain until a finished task disappears from the panel, or the pet stops
   * showing a task's result. Returns null if neither will happen.
   */
  nextChangeMs(nowMs: number): number | null {
    const ends = [...this.tasks.values()]
      .filter(isFinished)
      .map(({ updatedAtMs }) => updatedAtMs + finishedStayMs);
    if (this.celebrated && this.celebrated.untilMs > nowMs) ends.push(this.celebrated.untilMs);
    return ends.length ? Math.max(Math.min(...ends) - nowMs, 0) : null;
  }

  /** Returns what the panel shows, with the most urgent tasks first. */
  panelAt(nowMs: number): Omit<DesktopPetTaskPanelInput, "expanded"> {
    for (const task of this.tasks.values())
      if (isFinished(task) && nowMs - task.updatedAtMs >= finishedStayMs) this.tasks.delete(task.key);
    const urgency: TaskState[] = ["failure", "waiting", "working", "success"];
    const tasks = [...this.tasks.values()].sort(
      (a, b) =>
        urgency.indexOf(a.state) - urgency.indexOf(b.state) ||
        b.startedAtMs - a.startedAtMs ||
        (a.key < b.key ? -1 : 1),
    );
    return {
      items: tasks.map(({ key, state, title, threadHash, updatedAtMs }) => {
        const known = threadHash ? this.titles.get(threadHash) : undefined;
        return {
          key,
          threadHash,
          state,
          updatedAtMs,
          title: known?.title ?? title ?? t(`pet.untitled.${state}`),
          projectName: known?.projectName ?? t("pet.otherTasks"),
        };
      }),
      total: tasks.length,
      completed: tasks.filter(({ state }) => state === "success").length,
    };
  }

  /** Returns the keys of the tasks that need the user's attention. */
  urgentKeys = () =>
    [...this.tasks.values()]
      .filter(({ state }) => state === "failure" || state === "waiting")
      .map(({ key }) => key)
      .sort()
      .join();
}

const isFinished = ({ state }: Task) => state === "success" || state === "failure";
