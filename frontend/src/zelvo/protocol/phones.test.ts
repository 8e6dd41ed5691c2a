import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FakeZelvo } from "../../../test/fakeZelvo";
import { bridge, service } from "../../../test/setup";
import { fillSamples } from "../../../test/samples";
import type { ApprovalState, DirectoryApproval, DirectoryThread, ZelvoEnvelope } from "../../native/contract";
import { publish } from "../changes";
import { Coordinator } from "../coordinator";
import { isGranted, syncGrants } from "../grants";
import { allowedProjects } from "../projects";
import { parseMessage } from "./messages";
import { PhoneProtocol } from "./phones";

let refuse: string | null;
let sent: { peer: string; msg: ZelvoEnvelope }[];
let protocol: PhoneProtocol;
let coordinator: Coordinator;
let stop: () => void;

beforeEach(async () => {
  fillSamples(bridge, service);
  new FakeZelvo(bridge);
  sent = [];
  allowedProjects.set([{ id: "p1", name: "网站", path: "/w" }]);
  service.answer("GET /api/remote/p2p/authorized-phones", [
    { endpointId: "peer-1", label: "手机", phoneDeviceId: "phone-1" },
    { endpointId: "peer-2", label: "平板" },
    { endpointId: "peer-3", label: "旧手机" },
  ]);
  bridge
    .answer("p2p_sync_grants", ({ phones }) => phones.length)
    .answer("notify_local", () => null)
    .answer("zelvo_directory_threads", () => [thread("t1", "p1"), thread("t2", "no longer allowed")])
    .answer("zelvo_codex_threads", () => []);
  await syncGrants();
  coordinator = new Coordinator(
    () => Promise.reject(new Error("no Codex here")),
    () => [],
    ({ deviceId }) => isGranted(deviceId),
  );
  refuse = null;
  protocol = new PhoneProtocol(coordinator, async (peer, msg) => {
    if (refuse) throw refuse;
    sent.push({ peer, msg });
  });
  stop = protocol.listen();
  protocol.open([]);
});
afterEach(() => stop());

const thread = (id: string, projectId: string, prompt = "look"): DirectoryThread => ({
  id,
  projectId,
  opaqueThreadToken: "o",
  epoch: "e",
  title: prompt,
  state: "running",
  pendingApprovals: [],
  lastSeq: 1,
  updatedAt: 1,
  owner: "idle",
  ownerGeneration: 0,
  latestOperation: {
    operationId: "o",
    clientOperationId: "c",
    deviceId: "d",
    threadId: id,
    projectId,
    prompt,
    deliveryState: "accepted",
    effectState: "none",
    state: "running",
    createdAt: 1,
    updatedAt: 1,
  },
});

const ask = async (type: string, body: object, peer = "peer-1") => {
  sent = [];
  await protocol.receive(peer, { v: 1, id: "m1", type, body });
  return sent.at(-1)?.msg;
};
const hello = { protocolMajor: 1, protocolMinor: 5, role: "mobile", runtimeId: "r", features: [] };
const greet = (peer = "peer-1", deviceId = "phone-1") => ask("hello", { ...hello, deviceId }, peer);

test("nothing is answered before the phone has said who it is, and it can't be another", async () => {
  expect(await ask("directory.get", {})).toMatchObject({ replyTo: "m1", body: { code: "hello_required" } });
  expect(await greet("peer-1", "phone-2")).toMatchObject({ body: { code: "device_mismatch" } });
  expect(await greet("peer-2", "phone-1")).toMatchObject({ body: { code: "device_mismatch" } });
  expect(await greet()).toMatchObject({
    type: "hello",
    replyTo: "m1",
    body: { role: "desktop", deviceId: "d1", codex: { available: true } },
  });
  // If the account service doesn't know a phone's device id, Korvel accepts the first one that the phone
  // sends, and no other after that.
  expect(await greet("peer-2", "phone-2")).toMatchObject({ type: "hello" });
  expect(await greet("peer-2", "phone-9")).toMatchObject({ body: { code: "device_mismatch" } });
  expect(await greet("peer-3", "phone-2")).toMatchObject({ body: { code: "device_mismatch" } });
  const another = { ...hello, deviceId: "phone-1", protocolMajor: 2 };
  expect(await ask("hello", another)).toMatchObject({ body: { code: "protocol_major_mismatch" } });
});

test("a message with a picture is taken once, however often it comes", async () => {
  await greet();
  bridge.answer("p2p_take_zelvo_upload", ({ size }) => ({ path: "/uploads/u1", size }));
  const picture = { uploadId: "u1", name: "a.png", digest: "sha256:0", mime: "image/png", size: 9 };
  expect(await ask("attachment.upload", picture)).toMatchObject({ body: { attachmentId: "u1" } });
  // The phone loses its connection after the upload, and connects again.
  bridge.emit("p2p://session", { peer: "peer-1", kind: "handshake", detail: null });
  expect(await ask("directory.get", {})).toMatchObject({ body: { code: "hello_required" } });
  await greet();
  const turn = { clientOperationId: "c1", projectId: "p1", prompt: "look", attachmentIds: ["u1"] };
  for (const _ of "12") expect(await ask("turn.submit", turn)).toMatchObject({ type: "turn.accepted" });
  expect(bridge.callsOf("zelvo_accept_turn")).toMatchObject([
    { input: { attachmentPaths: ["/uploads/u1"] } },
  ]);
  const again = await ask("turn.submit", { ...turn, clientOperationId: "c2" });
  expect(again).toMatchObject({ body: { code: "attachment_not_available", retryable: true } });
  const elsewhere = await ask("turn.submit", { ...turn, projectId: "p2" });
  expect(elsewhere).toMatchObject({ body: { code: "project_not_available" } });
});

test("a phone sees only what happens in the projects that it may work in", async () => {
  await greet();
  const { threads } = (await ask("directory.get", {}))!.body as { threads: DirectoryThread[] };
  expect(threads.map(({ id }) => id)).toEqual(["t1"]);
  const page = await ask("timeline.get", { threadId: "t2", afterSeq: 0, limit: 9 });
  expect(page).toMatchObject({ body: { code: "thread_not_available" } });
});

test("when a project is closed to phones, they neither hear of its threads nor decide there", async () => {
  await greet();
  const approval: DirectoryApproval = {
    approvalId: "a",
    operationId: "o",
    threadId: "t1",
    state: "pending",
    summary: "rm",
    expiresAt: 1,
    updatedAt: 1,
  };
  bridge.answer("zelvo_directory_threads", () => [{ ...thread("t1", "p1"), pendingApprovals: [approval] }]);
  await ask("ownership.get", { threadId: "t1" });
  allowedProjects.set([]);
  sent = [];
  publish({
    kind: "ownership",
    ownership: { threadId: "t1", owner: "idle", generation: 1, reasonCode: null },
  });
  expect(sent).toEqual([]);
  const decision = { approvalId: "a", clientOperationId: "c", decision: "approved" };
  expect(await ask("approval.resolve", decision)).toMatchObject({ body: { code: "thread_not_available" } });
});

test("a phone allows only what it can show to its end", async () => {
  await greet();
  const approvals = [1_000, 4_096, 4_097].map((length): DirectoryApproval => ({
    approvalId: `a${length}`,
    operationId: "o",
    threadId: "t1",
    state: "pending",
    summary: "x".repeat(length),
    expiresAt: 1,
    updatedAt: 1,
  }));
  bridge
    .answer("zelvo_directory_threads", () => [{ ...thread("t1", "p1"), pendingApprovals: approvals }])
    .answer("zelvo_resolve_approval", ({ approvalId, decision }) => ({
      ...approvals.find((approval) => approval.approvalId === approvalId)!,
      state: decision as ApprovalState,
      request: {},
      decision: null,
      createdAt: 1,
    }));
  const { threads } = (await ask("directory.get", {}))!.body as { threads: DirectoryThread[] };
  const shown = threads[0]!.pendingApprovals.map(({ summary }) => summary);
  expect(shown.slice(0, 2)).toEqual(approvals.slice(0, 2).map(({ summary }) => summary));
  expect(shown[2]).toContain("手机上看不全");
  const decide = (approvalId: string, decision: string) =>
    ask("approval.resolve", { approvalId, clientOperationId: "c", decision });
  expect(await decide("a4096", "approved")).toMatchObject({ body: { state: "approved" } });
  expect(await decide("a4097", "approved")).toMatchObject({ body: { code: "approval_not_shown" } });
  expect(await decide("a4097", "denied")).toMatchObject({ body: { state: "denied" } });
});

test("of threads in closed projects a phone learns only that they run", async () => {
  await greet();
  const threads = ["open", "closed"].map((codexThreadId) => ({
    codexThreadId,
    title: `about ${codexThreadId}`,
  }));
  bridge
    .answer("zelvo_running_codex_threads", () => threads)
    .answer("zelvo_codex_app_ready", () => true)
    .answer("zelvo_codex_threads", () => [{ ...threads[0]!, projectId: "p1", updatedAt: 1, status: "idle" }]);
  expect(await ask("codex.restart.probe", {})).toMatchObject({
    body: { runningThreads: [threads[0], { codexThreadId: "closed", title: "电脑上的其他会话" }] },
  });
});

test.each([
  ["审批已经处理或过期", "approval_not_pending", false],
  ["数据库忙", "desktop_operation_failed", true],
])("an approval that fails with “%s” is refused as %s", async (failure, code, retryable) => {
  await greet();
  bridge.answer("zelvo_resolve_approval", () => {
    throw failure;
  });
  const decision = { approvalId: "a", clientOperationId: "c", decision: "approved" };
  expect(await ask("approval.resolve", decision)).toMatchObject({ body: { code, retryable } });
});

test("a phone that comes early is answered later, or asked for its hello again", async () => {
  stop();
  stop = protocol.listen();
  for (const peer of ["peer-2", "peer-3"]) {
    const msg = { v: 1, id: "m", type: "hello", body: { ...hello, deviceId: "phone-2" } };
    bridge.emit("p2p://zelvo", { peer, msg });
  }
  expect(sent).toEqual([]);
  // peer-3 gets no answer, because the user has removed this phone. peer-1 said hello before the page was
  // reloaded, so the page doesn't know it any more and asks for another hello.
  protocol.open(["peer-1", "peer-2"]);
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(sent.map(({ peer, msg }) => [peer, msg.type])).toEqual([
    ["peer-1", "protocol.error"],
    ["peer-2", "hello"],
  ]);
});

test("a phone that has gone does not count as looking at a thread", async () => {
  // The phone sends its next message without waiting for the answer to its hello.
  await Promise.all([
    greet(),
    ask("presence.update", { activeThreadId: "t1", appState: "foreground", observedAt: 1 }),
  ]);
  expect(protocol.shows("phone-1", "t1")).toBe(true);
  refuse = "该设备的直连会话已断开";
  publish({
    kind: "ownership",
    ownership: { threadId: "t1", owner: "idle", generation: 1, reasonCode: null },
  });
  await vi.waitFor(() => expect(protocol.shows("phone-1", "t1")).toBe(false));
});

const event = { threadId: "t1", epoch: "e1", operationId: null, kind: "x", payload: {}, createdAt: 1 };
const publishEvent = (seq: number) => publish({ kind: "event", event: { ...event, seq } });
/**
 * Makes the database return events with the numbers in `written`, including numbers that a test adds later.
 */
const keepEvents = (written: number[]) =>
  bridge.answer("zelvo_timeline_page", ({ input: { threadId, afterSeq, limit } }) => {
    const later = written.filter((seq) => seq > afterSeq!);
    const events = later.slice(0, limit!).map((seq) => ({ ...event, seq }));
    const [startSeq, endSeq] = [events[0]?.seq ?? afterSeq!, events.at(-1)?.seq ?? afterSeq!];
    const hasNewer = later.length > events.length;
    return { threadId, epoch: "e1", verdict: "ok", startSeq, endSeq, events, hasNewer };
  });

test("who follows a thread hears of each event once and in order, or that some are missing", async () => {
  await greet();
  await greet("peer-2", "phone-2");
  const written: number[] = [];
  keepEvents(written);
  await ask("thread.subscribe", { threadId: "t1", afterSeq: 7 });
  sent = [];
  // Events may be published in another order than they were written.
  written.push(8, 9, 10, 11);
  for (const seq of [7, 8, 11, 9]) publishEvent(seq);
  await vi.waitFor(() => expect(sent).toHaveLength(4));
  for (const seq of [10, 13]) publishEvent(seq);
  await vi.waitFor(() => expect(sent).toHaveLength(5));
  expect(sent.every(({ peer }) => peer === "peer-1")).toBe(true);
  expect(sent.map(({ msg }) => [msg.type, msg.body])).toMatchObject([
    ...[8, 9, 10, 11].map((seq) => ["timeline.event", { seq }]),
    ["sync.gap", { expectedSeq: 12, receivedSeq: 13 }],
  ]);
  sent = [];
  publish({
    kind: "ownership",
    ownership: { threadId: "t1", owner: "idle", generation: 1, reasonCode: null },
  });
  await vi.waitFor(() => expect(sent.map(({ peer }) => peer)).toEqual(["peer-1", "peer-2"]));
});

test("who is far behind hears so once and reads on by himself, and then hears only of what is new", async () => {
  await greet();
  const written = Array.from({ length: 6_000 }, (_, index) => index + 1);
  keepEvents(written);
  const write = () => publishEvent(written.push(written.length + 1));
  await ask("thread.subscribe", { threadId: "t1", afterSeq: 0 });
  sent = [];
  for (const _ of "123") write();
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(sent[0]!.msg).toMatchObject({ type: "sync.gap", body: { expectedSeq: 501, receivedSeq: 6_001 } });
  for (let afterSeq = 500; afterSeq < 6_003; afterSeq += 500)
    await ask("timeline.get", { threadId: "t1", afterSeq, limit: 500 });
  sent = [];
  write();
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(sent[0]!.msg).toMatchObject({ type: "timeline.event", body: { seq: 6_004 } });
});

test("a thread counts as looked at for two minutes after the phone said so", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  await greet();
  await ask("presence.update", { activeThreadId: "t1", appState: "foreground", observedAt: 1 });
  expect([protocol.shows("phone-1", "t1"), protocol.shows("phone-1", "t2")]).toEqual([true, false]);
  vi.setSystemTime(Date.now() + 121_000);
  expect(protocol.shows("phone-1", "t1")).toBe(false);
  vi.useRealTimers();
});

test("long threads and messages shrink to what a phone takes", async () => {
  await greet();
  const long = "长".repeat(1_000_000);
  const approval = { approvalId: "a", operationId: "o", threadId: "t1", summary: long };
  const longThread: DirectoryThread = {
    ...thread("t1", "p1", long),
    pendingApprovals: [{ ...approval, state: "pending", expiresAt: 1, updatedAt: 1 }],
  };
  bridge.answer("zelvo_directory_threads", () => Array.from({ length: 500 }, () => longThread));
  expect(await ask("directory.get", {})).toMatchObject({ type: "directory.snapshot" });

  const event = { threadId: "x", epoch: "e", kind: "k", createdAt: 1, payload: { text: "长".repeat(8_000) } };
  bridge.answer("zelvo_codex_thread_history", ({ codexThreadId }) => ({
    codexThreadId,
    projectId: "p1",
    title: "",
    truncated: false,
    events: Array.from({ length: 600 }, (_, index) => ({ ...event, seq: index + 1 })),
  }));
  const page = (await ask("codex.history.get", { codexThreadId: "x" }))!.body as {
    events: { seq: number }[];
  };
  expect(page).toMatchObject({ truncated: true });
  expect([page.events.length > 100, page.events[0]!.seq]).toEqual([true, 1]);
});

const events = (...numbers: number[]) =>
  numbers.map((seq) => ({ threadId: "t", epoch: "e", kind: "k", seq, createdAt: 1, payload: {} }));
const page = { threadId: "t", epoch: "e", verdict: "ok", hasNewer: false };
test.each([
  [
    "turn.submit",
    { clientOperationId: "c", projectId: "p", prompt: "x", threadId: "t", codexThreadId: "c" },
    false,
  ],
  ["turn.submit", { clientOperationId: "c", projectId: "p", prompt: " " }, false],
  ["turn.submit", { clientOperationId: "c", projectId: "p", prompt: "x", later: 1 }, true],
  ["timeline.page", { ...page, startSeq: 3, endSeq: 5, events: events(4, 5) }, false],
  ["timeline.page", { ...page, startSeq: 4, endSeq: 5, events: events(4, 5) }, true],
  [
    "codex.history.page",
    { codexThreadId: "c", projectId: "p", truncated: false, events: events(1, 2, 4) },
    false,
  ],
  ["thread.queue.state", { threadId: "t", state: "blocked" }, false],
  ["attachment.upload", { uploadId: "u", name: "a", digest: "d", mime: "image/svg+xml", size: 1 }, false],
  [
    "workspace.git.state",
    { isRepository: false, legacyWorkspace: false, branches: [], revision: "r" },
    false,
  ],
])("%s with %j", (type, body, valid) => {
  expect(parseMessage({ v: 1, id: "m", type, body }).kind).toBe(valid ? "ok" : "malformed");
});

test("what can't be read is said by its kind", () => {
  const kinds = [null, { v: 2, id: "m", type: "hello" }, { v: 1, id: "m", type: "toString", body: {} }];
  expect(kinds.map((value) => parseMessage(value).kind)).toEqual([
    ...["malformed", "unsupported_major", "unknown_type"],
  ]);
});
