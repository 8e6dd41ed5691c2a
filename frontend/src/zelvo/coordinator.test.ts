import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FakeRunner, FakeZelvo } from "../../test/fakeZelvo";
import { bridge } from "../../test/setup";
import { workspaceId } from "../session/session";
import { followChanges } from "./changes";
import { Coordinator, type TurnRequest } from "./coordinator";
import { outcomeOf } from "./outcomes";
import { runnerLimit, Scheduler } from "./scheduler";

let store: FakeZelvo;
let runners: FakeRunner[];
let payers: string[];
let coordinator: Coordinator;
let refuse: (method: string) => string | null;
let closedProject: string | null;
let strangers: string[];

beforeEach(async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  Object.defineProperty(navigator, "hardwareConcurrency", { value: 4, configurable: true });
  store = new FakeZelvo(bridge);
  runners = [];
  payers = [];
  refuse = () => null;
  closedProject = null;
  strangers = ["other"];
  coordinator = new Coordinator(
    async ({ billingScopeId }) => {
      payers.push(billingScopeId);
      const runner = new FakeRunner((method) => refuse(method));
      runners.push(runner);
      return runner;
    },
    () => [{ id: "p1", path: "/w" }],
    ({ deviceId, projectId }) => !strangers.includes(deviceId) && projectId !== closedProject,
  );
  await coordinator.start();
});
afterEach(async () => {
  await coordinator.stop();
  vi.useRealTimers();
});

const turn = (clientOperationId: string, threadId: string, more: Partial<TurnRequest> = {}): TurnRequest => ({
  clientOperationId,
  threadId,
  deviceId: "phone",
  project: { id: "p1", name: "w", path: "/w" },
  codexThreadId: null,
  prompt: "hello",
  artifactIds: [],
  attachmentPaths: [],
  model: null,
  effort: null,
  mayFork: false,
  ...more,
});

/** Waits until `count` fake Codex processes have begun a turn, and returns the latest process. */
const working = (count: number) =>
  vi.waitFor(() => {
    const begun = runners.filter(({ requests }) => requests.some(({ method }) => method === "turn/start"));
    expect(begun).toHaveLength(count);
    return begun.at(-1)!;
  });
const reaches = (operation: string, state: string) =>
  vi.waitFor(() => expect(store.state(operation)).toBe(state));

const cancel = (name: string) => coordinator.cancel(`op-${name}`, "phone", name);

test("a message becomes a turn, and the next one of its thread continues its Codex thread", async () => {
  await coordinator.submit(turn("a", "t1"));
  expect(await coordinator.submit(turn("a", "t1"))).toMatchObject({ duplicate: true });
  await coordinator.submit(turn("b", "t1"));
  const first = await working(1);
  first.tell("item/agentMessage/delta", { delta: "He", itemId: "m" });
  first.tell("item/agentMessage/delta", { delta: "llo", itemId: "m" });
  first.tell("item/completed", { item: { type: "imageGeneration", result: "iVBO" } });
  first.finish();
  const second = await working(2);
  expect(second.requests.map(({ method }) => method)).toContain("thread/resume");
  second.finish();
  await reaches("b", "succeeded");
  expect(store.kinds("t1")).toEqual([
    ...["user.message", "user.message", "operation.running", "operation.succeeded"],
    ...["operation.running", "operation.succeeded"],
  ]);
  const said = store.events.filter(({ kind }) => kind === "codex.assistant-delta");
  expect(said.map(({ payload }) => (payload as { text: string }).text).join("")).toBe("Hello");
  await vi.waitFor(() => expect(store.owner("t1").owner).toBe("idle"));
  expect(runners.every(({ stopped }) => stopped)).toBe(true);
});

test("threads run beside each other up to the limit; a cancelled one that waits never begins", async () => {
  for (const name of ["a", "b", "c", "d"]) await coordinator.submit(turn(name, `thread-${name}`));
  const last = await working(2);
  await reaches("c", "waiting_resource");
  expect(await cancel("c")).toBe("queued");
  expect(await cancel("a")).toBe("active");
  await reaches("a", "cancelled");
  (await working(3)).finish();
  last.finish();
  await reaches("d", "succeeded");
  expect([store.state("c"), store.kinds("thread-c").at(-1)]).toEqual(["cancelled", "operation.cancelled"]);
  expect(await cancel("d")).toBe("not_found");
});

test("a message is paid for by the workspace that the user worked in when it came", async () => {
  workspaceId.set("team-1");
  await coordinator.submit(turn("a", "t1"));
  await coordinator.submit(turn("b", "t1"));
  workspaceId.set("personal");
  await coordinator.submit(turn("c", "t1"));
  for (const count of [1, 2, 3]) (await working(count)).finish();
  await reaches("c", "succeeded");
  expect(payers).toEqual(["team-1", "team-1", "personal"]);
});

test("what another account's phone has sent waits for that account", async () => {
  await coordinator.submit(turn("a", "t1", { deviceId: "other" }));
  await coordinator.submit(turn("b", "t2"));
  (await working(1)).finish();
  await reaches("b", "succeeded");
  expect(store.state("a")).toBe("queued");
});

test("what waits in a project that the user closes begins only once he opens it again", async () => {
  await coordinator.submit(turn("a", "t1"));
  await coordinator.submit(turn("b", "t1"));
  const first = await working(1);
  closedProject = "p1";
  first.finish();
  await reaches("a", "succeeded");
  await vi.advanceTimersByTimeAsync(30_000);
  expect(store.state("b")).toBe("queued");
  closedProject = null;
  await vi.advanceTimersByTimeAsync(30_000);
  (await working(2)).finish();
  await reaches("b", "succeeded");
});

test("nothing that a phone has asked for goes on once it is sent away; other phones' messages do", async () => {
  await coordinator.submit(turn("a", "t1"));
  await coordinator.submit(turn("b", "t1"));
  await coordinator.submit(turn("c", "t2", { deviceId: "tablet" }));
  await coordinator.submit(turn("d", "t2"));
  await working(2);
  void coordinator.submit(turn("e", "t3"));
  strangers.push("phone");
  await coordinator.cancelAllFrom("phone");
  for (const name of ["a", "b", "d", "e"]) await reaches(name, "cancelled");
  expect(store.state("c")).toBe("running");
  runners.find(({ stopped }) => !stopped)!.finish();
  await reaches("c", "succeeded");
  expect(runners).toHaveLength(2);
});

test("a message that the store holds back can still be taken back", async () => {
  await coordinator.submit(turn("a", "t1"));
  (await working(1)).finish();
  await reaches("a", "succeeded");
  bridge.answer("zelvo_dispatchable_operations", () => []);
  await coordinator.submit(turn("b", "t1"));
  expect(await cancel("b")).toBe("queued");
  expect([store.state("b"), store.kinds("t1").at(-1)]).toEqual(["cancelled", "operation.cancelled"]);
  expect(await cancel("a")).toBe("not_found");
});

const asks = (runner: FakeRunner) => {
  runner.tell("item/commandExecution/requestApproval", { itemId: "c", command: "rm x" }, 7);
  return vi.waitFor(() => {
    const [approval] = [...store.approvals.values()].slice(-1);
    expect(approval?.state).toBe("pending");
    return approval!.approvalId;
  });
};
const answersOf = (runner: FakeRunner) =>
  runner.requests.filter(({ method }) => method === "answer").map(({ params }) => params.decision);

test("Codex waits for the phone's answer, and takes none for a no", async () => {
  await coordinator.submit(turn("a", "t1"));
  const runner = await working(1);
  const first = await asks(runner);
  await reaches("a", "waiting_approval");
  await coordinator.resolveApproval(first, "approved");
  await vi.waitFor(() => expect(answersOf(runner)).toEqual(["accept"]));
  await reaches("a", "running");

  const second = await asks(runner);
  await vi.advanceTimersByTimeAsync(120_000);
  await vi.waitFor(() => expect(answersOf(runner)).toEqual(["accept", "decline"]));
  expect(store.approvals.get(second)!.state).toBe("expired");

  await asks(runner);
  await cancel("a");
  await vi.waitFor(() => expect(answersOf(runner)).toEqual(["accept", "decline", "decline"]));
  await reaches("a", "cancelled");
});

test("a message cancelled while Codex asks for leave gives none", async () => {
  await coordinator.submit(turn("a", "t1"));
  const runner = await working(1);
  store.beforeApproval = () => cancel("a");
  runner.tell("item/commandExecution/requestApproval", { itemId: "c", command: "rm x" }, 7);
  await vi.waitFor(() => expect(answersOf(runner)).toEqual(["decline"]));
  expect([...store.approvals.values()].map(({ state }) => state)).toEqual(["denied"]);
});

test("a Codex that has hung is ended; what it did stays open, and what waits behind it isn't begun", async () => {
  await coordinator.submit(turn("a", "t1"));
  await coordinator.submit(turn("b", "t1"));
  const runner = await working(1);
  bridge.answer("zelvo_dispatchable_operations", () => []);
  await vi.advanceTimersByTimeAsync(240_000);
  expect(store.state("a")).toBe("running");
  runner.answersPings = false;
  await vi.advanceTimersByTimeAsync(60_000);
  await reaches("a", "indeterminate");
  expect(store.events.at(-1)).toMatchObject({ payload: { reasonCode: "codex_stalled" } });
  await vi.waitFor(() => expect(coordinator.scheduler.state.get().activeRunners).toBe(0));
  expect(store.state("b")).toBe("queued");
});

test.each([
  [true, "succeeded", "thread.forked"],
  [false, "failed", "ownership.waiting"],
])("a thread that another program holds: going on in a copy allowed %s", async (mayFork, end, note) => {
  store.codexThreads.set("t1", "codex-0");
  let held = true;
  refuse = (method) => {
    if (method === "thread/fork") held = false;
    return method === "thread/resume" && held ? "thread codex-0 already has an active writer" : null;
  };
  await coordinator.submit(turn("a", "t1", { mayFork }));
  await vi.waitFor(() => expect(store.owner("t1").owner).toBe("local_external"));
  await vi.advanceTimersByTimeAsync(11_000);
  if (mayFork) (await working(1)).finish();
  await reaches("a", end);
  expect(store.kinds("t1")).toContain(note);
  await vi.waitFor(() => expect(store.owner("t1").owner).toBe("idle"));
});

test("a thread stays usable if Codex ends while it copies the thread", async () => {
  store.codexThreads.set("t1", "codex-0");
  refuse = (method) => {
    if (method === "thread/fork") void runners[0]!.stop();
    return method === "thread/resume" ? "thread codex-0 already has an active writer" : null;
  };
  await coordinator.submit(turn("a", "t1", { mayFork: true }));
  await vi.advanceTimersByTimeAsync(11_000);
  await reaches("a", "failed");
  expect(store.kinds("t1")).toContain("thread.fork_failed");
  await vi.waitFor(() => expect(store.owner("t1").owner).toBe("idle"));
});

test("a thread that was refused while others worked on it can go on in a copy once they only hold it", async () => {
  store.codexThreads.set("t1", "codex-0");
  bridge.answer("zelvo_codex_thread_running", () => true);
  let held = true;
  refuse = (method) => {
    if (method === "thread/fork") held = false;
    return method === "thread/resume" && held ? "thread codex-0 already has an active writer" : null;
  };
  for (const name of ["a", "b"]) {
    await coordinator.submit(turn(name, "t1"));
    await vi.advanceTimersByTimeAsync(11_000);
    await reaches(name, "failed");
    expect(store.events.at(-1)).toMatchObject({ payload: { reasonCode: "local_writer_still_active" } });
  }
  bridge.answer("zelvo_codex_thread_running", () => false);
  await coordinator.submit(turn("c", "t1"));
  await vi.advanceTimersByTimeAsync(11_000);
  await reaches("c", "failed");
  expect(store.events.at(-1)).toMatchObject({ payload: { reasonCode: "local_writer_needs_choice" } });
  await coordinator.submit(turn("d", "t1", { mayFork: true }));
  await vi.advanceTimersByTimeAsync(11_000);
  await vi.waitFor(() => expect(store.state("d")).toBe("running"));
});

test("while the disk is full, no message is lost: one that ran ends later, one that waited runs later", async () => {
  await coordinator.submit(turn("a", "t1"));
  const runner = await working(1);
  closedProject = "p1";
  await coordinator.submit(turn("b", "t2"));
  closedProject = null;
  store.diskIsFull = true;
  runner.finish();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([store.state("a"), store.state("b"), runner.stopped]).toEqual(["running", "queued", true]);
  store.diskIsFull = false;
  await vi.advanceTimersByTimeAsync(30_000);
  await reaches("a", "failed");
  expect(store.kinds("t1").at(-1)).toBe("operation.failed");
  await vi.waitFor(() => expect(store.owner("t1").owner).toBe("idle"));
  (await working(2)).finish();
  await reaches("b", "succeeded");
});

test("a message that gives way to a newer one is told as cancelled", async () => {
  bridge.answer("zelvo_dispatchable_operations", () => []);
  const told: string[] = [];
  const stop = followChanges((change) => {
    if (change.kind === "operation")
      told.push(`${change.operation.clientOperationId} ${change.operation.state}`);
  });
  await coordinator.submit(turn("a", "t1"));
  await coordinator.submit(turn("other", "t2"));
  bridge.answer("zelvo_find_operation_by_client", ({ clientOperationId }) =>
    clientOperationId === "a" ? { ...store.operations[0]!, state: "cancelled", duplicate: true } : null,
  );
  await coordinator.submit(turn("b", "t1"));
  stop();
  expect(told).toEqual(["a cancelled"]);
});

test("a thread that Codex hasn't saved is begun anew, a deleted or damaged one is not", async () => {
  let refusal = "no rollout found for thread id codex-0";
  refuse = (method) => (method === "thread/resume" ? refusal : null);
  store.codexThreads.set("t1", "codex-0");
  await coordinator.submit(turn("a", "t1"));
  const first = await working(1);
  // If the disk is full, Codex answers, but saves only an empty file, or no file at all.
  first.tell("warning", { message: "Failed to save the conversation transcript; Codex will retry." });
  first.finish();
  await reaches("a", "succeeded");
  expect(store.codexThreads.get("t1")).toBe("codex-1");
  await coordinator.submit(turn("b", "t1"));
  (await working(2)).finish();
  await reaches("b", "succeeded");
  refusal = "rollout at /sessions/rollout-2026-codex-2.jsonl is empty";
  await coordinator.submit(turn("c", "t1"));
  (await working(3)).finish();
  await reaches("c", "succeeded");
  refusal = "rollout at /sessions/rollout-2026-codex-3_part.jsonl is empty";
  await coordinator.submit(turn("d", "t1"));
  await reaches("d", "failed");
  refusal = "no rollout found for thread id codex-3";
  await coordinator.submit(turn("e", "t1"));
  await reaches("e", "failed");
});

test.each([
  null,
  "rollout at /sessions/rollout-2026-codex-1.jsonl is empty",
  "no rollout found for thread id codex-1",
])("a thread that may not be free is looked at before its message runs: %s", async (refusal) => {
  refuse = (method) => (method === "thread/resume" ? refusal : null);
  store.owners.set("t1", { threadId: "t1", owner: "unknown", generation: 3, reasonCode: "x" });
  store.codexThreads.set("t1", "codex-1");
  await coordinator.submit(turn("a", "t1"));
  (await working(1)).finish();
  await reaches("a", "succeeded");
  expect(runners).toHaveLength(2);
});

test.each([
  [16, 6],
  [8, 4],
  [2, 2],
  [1, 2],
  [undefined, 2],
])("%s processors run %s turns at once", (processors, expected) => {
  expect(runnerLimit(processors)).toBe(expected);
});

test("fewer than two at once are no limit", () => {
  expect(() => new Scheduler(1.5, {} as never)).toThrow("maxConcurrentRunners 必须是大于 1 的整数");
});

const nothing = {
  owner: null,
  writerConflict: false,
  runningElsewhere: false,
  stalled: false,
  submitted: false,
  finished: false,
};
test.each([
  [{ owner: "unknown" }, "owner_unknown", "none"],
  [{ owner: "zelvo" }, "owner_busy", "none"],
  [{ writerConflict: true }, "local_writer_needs_choice", "none"],
  [{ writerConflict: true, runningElsewhere: true }, "local_writer_still_active", "none"],
  [{ owner: "local_external" }, "local_writer_still_active", "none"],
  [{ stalled: true, submitted: true }, "codex_stalled", "possible"],
  [{ submitted: true, finished: true }, "artifact_persistence_failed", "confirmed"],
  [{ submitted: true }, "effect_result_unknown", "possible"],
  [{}, "runner_start_failed", "none"],
])("a run that failed with %j is told as %s", (facts, reasonCode, effect) => {
  expect(outcomeOf({ ...nothing, ...facts })).toMatchObject({ reasonCode, effect });
});
