import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { bridge } from "../../../test/setup";
import type { Members } from "../../json";
import { AppServerClient } from "./client";
import { eventOf } from "./events";
import type { Transport } from "./transport";
import { CodexTurn, NeverBegun, type TurnOptions } from "./turn";

let sent: Members[];
let transport: Transport;
let client: AppServerClient;

beforeEach(() => {
  sent = [];
  transport = {
    send: (text) => void sent.push(JSON.parse(text)),
    close: () => {},
    onText: () => {},
    onClose: () => {},
  };
  client = new AppServerClient(transport);
  bridge.answer("path_destination", ({ path }) =>
    path
      .replace(/^\/w\/link(?=\/|$)/, "/home/me/.ssh")
      .replace("/w/linked.txt", "/home/me/.bashrc")
      .replace(/\/$/, ""),
  );
});
afterEach(() => void vi.useRealTimers());

const receive = (message: object) => transport.onText(JSON.stringify(message));
const tell = (method: string, params: object) => receive({ method, params: { threadId: "t1", ...params } });
/** Waits for a request with this method, and answers the newest one. */
const answer = async (method: string, result: object) => {
  const request = await vi.waitFor(() => {
    const found = sent.findLast((message) => message.method === method && message.id);
    expect(found, `no ${method} in ${JSON.stringify(sent)}`).toBeTruthy();
    return found!;
  });
  receive({ id: request.id, result });
};

async function runningTurn(options: TurnOptions = {}) {
  const turn = new CodexTurn(client);
  const result = turn.run("hello", options);
  result.catch(() => {});
  await answer("initialize", {});
  await answer("thread/start", { thread: { id: "t1" } });
  await answer("turn/start", { turn: { id: "turn1" } });
  await Promise.resolve();
  return { turn, result };
}

test("requests of both sides carry the same numbers and never mix", async () => {
  const answered = client.request("thread/read", { threadId: "t1" });
  receive({ id: 1, method: "item/tool/requestUserInput", params: {} });
  receive({ id: 1, result: { thread: {} } });
  await expect(answered).resolves.toEqual({ thread: {} });
  await vi.waitFor(() => expect(sent[1]).toEqual({ jsonrpc: "2.0", id: 1, result: { answers: {} } }));

  const refused = client.request("thread/read");
  receive({ id: 2, error: { code: -32600, message: "no such thread" } });
  await expect(refused).rejects.toMatchObject({ message: "no such thread", error: { code: -32600 } });
});

const network = { enabled: true };
test.each([
  ["execCommandApproval", { command: ["rm", "-r", "out"] }, "运行命令：rm -r out", "approved", "denied"],
  [
    "item/commandExecution/requestApproval",
    { command: `/bin/bash -lc 'true ${"#".repeat(3_000)}\ntouch x'`, cwd: "/w/link" },
    `运行命令：/bin/bash -lc 'true ${"#".repeat(3_000)}\ntouch x'\n文件夹：/home/me/.ssh`,
    "accept",
    "decline",
  ],
  [
    "applyPatchApproval",
    { fileChanges: { "src\\a.ts": { type: "add" } }, grantRoot: "/home/me/out/" },
    "新建 1 个文件（a.ts），允许写入 out\n文件夹：src、/home/me/out",
    "approved",
    "denied",
  ],
  [
    "item/fileChange/requestApproval",
    { threadId: "t1", itemId: "i1" },
    "修改 2 个文件（a.ts、b.ts）\n文件夹：/w/src、/w",
    "accept",
    "decline",
  ],
  [
    "item/fileChange/requestApproval",
    {
      changes: [
        { path: "/w/a.txt", kind: { type: "update", move_path: "/home/me/.ssh/authorized_keys" } },
        { path: "/w/link/new/b.txt", kind: { type: "delete" } },
        { path: "/w/linked.txt" },
      ],
    },
    "修改 1 个文件（linked.txt），移动 1 个文件（a.txt → /home/me/.ssh/authorized_keys），删除 1 个文件（b.txt）\n文件夹：/w、/home/me/.ssh/new、/home/me/.ssh、/home/me/.bashrc",
    "accept",
    "decline",
  ],
  [
    "item/commandExecution/requestApproval",
    {
      command: "ls \u202e\u{e0041}a\r\n\tb\u200b",
      additionalPermissions: { network: null, fileSystem: { write: ["/home/me/.ssh"] } },
    },
    '运行命令：ls <U+202E><U+E0041>a<U+000D>\n\tb<U+200B>\n请求额外权限：{"fileSystem":{"write":["/home/me/.ssh"]}}',
    "accept",
    "decline",
  ],
])("%s asks the user and passes the answer on", async (method, params, summary, yes, no) => {
  const asked: string[] = [];
  for (const decision of ["approved", "denied"] as const) {
    client.onApproval(async (request) => (asked.push(request.summary), decision));
    for (const path of ["/w/src/a.ts", "/w/b.ts"])
      tell("item/started", { item: { type: "fileChange", id: "i1", changes: [{ path }] } });
    const before = sent.length;
    receive({ id: 0, method, params });
    await vi.waitFor(() => expect(sent).toHaveLength(before + 1));
  }
  expect(asked).toEqual([summary, summary]);
  expect(sent.map(({ result }) => result)).toEqual([{ decision: yes }, { decision: no }]);
});

test("nothing is allowed in the name of another command", async () => {
  let allow!: (decision: "approved") => void;
  client.onApproval(() => new Promise((resolve) => (allow = resolve)));
  const ask = (id: number, command: string) =>
    receive({ id, method: "item/commandExecution/requestApproval", params: { itemId: "i1", command } });
  ask(0, "ls");
  await vi.waitFor(() => expect(allow).toBeTruthy());
  ask(1, "rm -r .");
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  allow("approved");
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(sent.map(({ result }) => result)).toEqual([{ decision: "decline" }, { decision: "decline" }]);
});

test("Codex may ask again for what nobody could be asked", async () => {
  const decide = vi.fn(async () => "approved" as const).mockRejectedValueOnce(new Error("disk full"));
  client.onApproval(decide);
  for (const id of [0, 1]) {
    receive({ id, method: "item/commandExecution/requestApproval", params: { itemId: "i1", command: "ls" } });
    await vi.waitFor(() => expect(sent).toHaveLength(id + 1));
  }
  expect(sent).toMatchObject([{ error: { message: "disk full" } }, { result: { decision: "accept" } }]);
});

test("a thread's changes of files have nothing to do with earlier ones, nor with another thread's", async () => {
  const asked: string[] = [];
  const answers: (() => void)[] = [];
  client.onApproval(({ files }) => {
    asked.push(...files);
    return new Promise((resolve) => answers.push(() => resolve("approved")));
  });
  const change = (threadId: string, path: string) => ({
    threadId,
    item: { type: "fileChange", id: "i1", changes: [{ path }] },
  });
  tell("item/started", change("t1", "/w/a"));
  tell("item/completed", change("t1", "/w/a"));
  for (const [id, path] of ["/w/b", "/w/c"].entries()) {
    tell("item/started", change(`t${id}`, path));
    receive({ id, method: "item/fileChange/requestApproval", params: { threadId: `t${id}`, itemId: "i1" } });
  }
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers.forEach((allow) => allow());
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(asked).toEqual(["b", "c"]);
  expect(sent.map(({ result }) => result)).toEqual([{ decision: "accept" }, { decision: "accept" }]);
});

test("granted permissions are those that were asked for, and only for the turn", async () => {
  client.onApproval(async () => "approved");
  const params = { itemId: "i1", permissions: { network, fileSystem: null, other: 1 } };
  receive({ id: 0, method: "item/permissions/requestApproval", params });
  // A request that doesn't say what Codex wants is denied without asking the user.
  receive({ id: 1, method: "execCommandApproval", params: {} });
  receive({ id: 2, method: "something/new", params: {} });
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  expect(sent.sort((a, b) => Number(a.id) - Number(b.id))).toMatchObject([
    { result: { permissions: { network }, scope: "turn" } },
    { result: { decision: "denied" } },
    { error: { code: -32000, message: "unsupported server request: something/new" } },
  ]);
});

test("a turn gives the last answer and the pictures, and ends with its own end", async () => {
  const { result } = await runningTurn({ imagePaths: ["/a.png"] });
  expect(sent.at(-1)).toMatchObject({
    method: "turn/start",
    params: { threadId: "t1", input: [{ type: "localImage" }, { type: "text", text: "hello" }] },
  });
  // The next two messages must not end the turn: the first is from before its start, and the second reports
  // the end of a subagent's turn.
  tell("thread/status/changed", { status: { type: "idle" } });
  tell("turn/completed", { threadId: "t2", turn: { status: "failed" } });
  tell("turn/started", { turn: { id: "turn1" } });
  tell("error", { error: { message: "reconnecting" }, willRetry: true });
  tell("item/completed", { item: { type: "imageGeneration", result: "iVBO" } });
  tell("item/agentMessage/delta", { delta: "Do" });
  tell("item/completed", { item: { type: "agentMessage", text: "Done." } });
  tell("thread/status/changed", { status: { type: "idle" } });
  tell("turn/completed", { turn: { status: "completed" } });
  await expect(result).resolves.toEqual({
    text: "Done.",
    threadId: "t1",
    interrupted: false,
    images: ["iVBO"],
  });
});

test("what goes wrong fails the turn, also after it has turned idle", async () => {
  const failed = await runningTurn();
  tell("turn/started", { turn: { id: "turn1" } });
  tell("thread/status/changed", { status: { type: "idle" } });
  tell("turn/completed", { turn: { status: "failed", error: { message: "no credit left" } } });
  await expect(failed.result).rejects.toThrow("no credit left");

  const cutOff = new CodexTurn(client).run("hello", { threadId: "t1", rejectOnClose: true });
  transport.onClose(1006, "");
  await expect(cutOff).rejects.toMatchObject({ message: "连接已断开 (1006)", code: "transport_closed" });
});

test("a turn that is taken back while Codex starts never reaches it", async () => {
  const turn = new CodexTurn(client);
  const result = turn.run("hello", {});
  await answer("initialize", {});
  turn.interrupt();
  await expect(result).rejects.toThrow(NeverBegun);
  await answer("thread/start", { thread: { id: "t1" } });
  await Promise.resolve();
  expect(sent.some(({ method }) => method === "turn/start")).toBe(false);
});

test("a turn that takes too long is interrupted, and given up when that does not help", async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const { result } = await runningTurn({ timeoutMs: 60_000 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sent.at(-1)).toMatchObject({
    method: "turn/interrupt",
    params: { threadId: "t1", turnId: "turn1" },
  });
  await vi.advanceTimersByTimeAsync(10_000);
  await expect(result).rejects.toMatchObject({ code: "turn_timeout" });
});

const command = (actions: object[], command = "npm test") => ({
  item: { type: "commandExecution", id: "c", command, cwd: "/w", status: "failed", commandActions: actions },
});
test.each([
  ["item/started", command([]), { type: "tool-started", title: "已运行 npm test", explore: false }],
  [
    "item/completed",
    command([{ type: "search", query: "todo", path: "/w/src" }]),
    { type: "tool-completed", title: "已在 src 中搜索“todo”", explore: true, ok: false },
  ],
  ["item/started", command([{ type: "read", name: "a.md" }]), { title: "已读取 a.md" }],
  ["item/started", command([{ type: "listFiles", path: null }]), { title: "已列出的文件" }],
  ["item/started", { item: { type: "mcpToolCall", server: "docs", tool: "find" } }, { title: "docs · find" }],
  ["item/started", { item: { type: "userMessage" } }, null],
  [
    "item/completed",
    { item: { type: "plan", id: "p", text: "# Plan" } },
    { type: "assistant-message", text: "# Plan" },
  ],
  ["item/completed", { item: { type: "fileChange", id: "f", status: "declined" } }, { ok: false }],
  ["thread/name/updated", {}, { title: "标题已更新", message: "Codex 更新了会话标题。", level: "info" }],
  [
    "model/rerouted",
    { fromModel: "a", toModel: "b", reason: "busy" },
    { message: "a → b（busy）", level: "warning" },
  ],
  ["hook/completed", { run: { status: "failed" } }, { level: "warning", message: "failed" }],
  ["thread/status/changed", { status: { type: "active" } }, { title: "会话状态", message: "进行中" }],
  ["turn/plan/updated", { plan: [{ step: " ", status: "pending" }] }, null],
  [
    "thread/tokenUsage/updated",
    { tokenUsage: { total: { totalTokens: 12345, reasoningOutputTokens: 0 }, last: { totalTokens: 45 } } },
    { text: "累计 12,345 tokens · 本轮 45", totalTokens: 12345, contextWindow: null },
  ],
  ["something/new", { message: "x" }, null],
])("what %s means for the user", (method, params, expected) => {
  if (expected) expect(eventOf(method, params)).toMatchObject(expected);
  else expect(eventOf(method, params)).toBeNull();
});
