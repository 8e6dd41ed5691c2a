import { act, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { fillSamples } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { restoreSession } from "../../signin/lifecycle";
import ChatTransferView from "./ChatTransferView";

beforeEach(async () => {
  fillSamples(bridge, service);
  await restoreSession();
});

const click = async (name: string | RegExp) => userEvent.click(await screen.findByRole("button", { name }));
const tick = async (name: RegExp) => userEvent.click(await screen.findByRole("checkbox", { name }));
const status = (status: "waiting" | "transferring" | "completed" | "expired", completed = 0) =>
  bridge.answer("codex_chat_transfer_status", () => ({
    status,
    completed,
    total: 2,
    expiresAt: Date.now() + 600_000,
  }));

test("chosen threads go to the phone; a cancelled transfer leaves them ticked", async () => {
  let finish = () => {};
  const prepared = new Promise<void>((resolve) => (finish = resolve));
  const offer = {
    sessionId: "s1",
    conversationCount: 2,
    totalBytes: 9,
    expiresAt: Date.now() + 110_000,
    qrPayload: "{}",
  };
  bridge.answer("start_codex_chat_transfer", async () => (await prepared, offer));
  show(<ChatTransferView />);
  await click(/^导出聊天记录/);
  await tick(/登录页/);
  await tick(/乱码/);
  await screen.findByText("已选择 2 条，电脑原文件 2.3 MB");
  await click("下一步");

  await screen.findByText("正在准备 0/2");
  act(() => bridge.emit("codex-chat-transfer-prepare", { done: 3, total: 7 }));
  act(() => bridge.emit("codex-chat-transfer-prepare", { done: 1, total: 2 }));
  await screen.findByText("正在准备 1/2");
  finish();
  await screen.findByText("等待手机扫描");
  await screen.findByText("二维码 2 分钟内有效");
  screen.getByRole("img", { name: "用手机扫描的二维码" });
  expect(bridge.callsOf("start_codex_chat_transfer")).toEqual([{ threadIds: ["t1", "t2"], accountId: "u1" }]);

  await click("取消");
  await screen.findByText("已选择 2 条，电脑原文件 2.3 MB");
  expect(bridge.callsOf("cancel_codex_chat_transfer")).toEqual([{ sessionId: "s1" }]);

  status("completed", 2);
  await click("下一步");
  await screen.findByText("已保存到手机");
  await click("完成");
  await screen.findByRole("button", { name: /^导入聊天记录/ });
});

test("a session that nobody sees any more is cancelled, also one that is just being prepared", async () => {
  let finish = () => {};
  const prepared = new Promise<void>((resolve) => (finish = resolve));
  const offer = { sessionId: "late", conversationCount: 0, totalBytes: 0, expiresAt: 0, qrPayload: "{}" };
  bridge.answer("start_codex_chat_receive", async () => (await prepared, offer));
  const { unmount } = show(<ChatTransferView />);
  await click(/^导入聊天记录/);
  unmount();
  finish();
  await waitFor(() => expect(bridge.callsOf("cancel_codex_chat_transfer")).toEqual([{ sessionId: "late" }]));
});

test("what the phone sends is imported into a folder that the user confirms", async () => {
  bridge
    .answer("preview_received_chatpack", ({ uploadId }) => {
      if (uploadId === "b") throw "迁移文件校验失败,无法导入。";
      return {
        title: "整理照片",
        eventCount: 4,
        compatibility: "lossless-converted",
        projectName: "相册",
        matchedProjectName: null,
        matchKind: "none",
        suggestedWorkDir: "/gone",
        suggestedWorkDirExists: false,
      };
    })
    .answerShell("dialog|open", () => "/home/me/photos")
    .answer("import_received_chatpack", () => {
      throw "请先安装 Codex CLI。";
    });
  show(<ChatTransferView />);
  await click(/^导入聊天记录/);
  await screen.findByText("尚未收到聊天记录");
  for (const id of ["a", "a", "b"])
    act(() => bridge.emit("codex-chat-transfer-received", { id, bytes: 2048, sha256: "" }));
  await screen.findByText("已收到 2 条，待确认导入");
  await screen.findByText("聊天记录 2");

  await screen.findByText("整理照片");
  await userEvent.click(screen.getAllByRole("button", { name: "确认导入" })[0]!);
  const dialog = within(await screen.findByRole("dialog"));
  dialog.getByText("这条聊天在原电脑上属于项目「相册」，本机没有对应的项目。");
  expect(dialog.getByRole<HTMLButtonElement>("button", { name: "导入" }).disabled).toBe(true);
  await userEvent.click(dialog.getByRole("button", { name: "选择项目文件夹" }));
  await dialog.findByText("/home/me/photos");
  await userEvent.click(dialog.getByRole("button", { name: "导入" }));
  await dialog.findByText("请先安装 Codex CLI。");

  bridge.answer("import_received_chatpack", () => ({
    conversationId: "c",
    snapshotId: "s",
    compatibility: "lossless-converted",
    importedThreadId: "t",
    title: "整理照片",
    eventCount: 4,
    outcome: "added",
  }));
  await userEvent.click(dialog.getByRole("button", { name: "导入" }));
  await screen.findByText("已新增 1 条");
  await screen.findByText("已收到 1 条，待确认导入");
  expect(bridge.callsOf("import_received_chatpack").at(-1)).toEqual({
    uploadId: "a",
    workDir: "/home/me/photos",
  });
});

test("archived threads are deleted after a question, and those that stay remain listed", async () => {
  bridge.answer("delete_codex_archives", () => ({
    deleted: 1,
    deletedIds: ["a1"],
    freedBytes: 6_300_000,
    cancelled: false,
    failed: { id: "a2", message: "清理未能完成,已停止。", detail: "exit=Some(1)", fileGone: false },
    forkedIds: [],
  }));
  service.answer("POST /api/log/client", {});
  show(<ChatTransferView />);
  await click(/^清理聊天记录/);
  await screen.findByText("已归档 3 个聊天,占用 10 MB。");
  await userEvent.click((await screen.findAllByRole("button", { name: "删除该项目中的全部聊天" }))[0]!);
  await screen.findByText("其中 1 条的内容尚未并入长期记忆,删除后这部分将不会再进入当前工具的记忆。");
  await click("删除");
  await screen.findByText("清理未能完成,已停止。本次已清理 1 条聊天,回收 6 MB。");
  expect(bridge.callsOf("delete_codex_archives")).toEqual([{ ids: ["a1", "a2"] }]);
  await screen.findByText("已归档 2 个聊天,占用 4 MB。");
  expect(screen.queryByText("第一版购物车")).toBeNull();

  const result = {
    deleted: 0,
    deletedIds: [],
    freedBytes: 0,
    cancelled: false,
    failed: null,
    forkedIds: ["a2"],
  };
  bridge.answer("delete_codex_archives", () => result);
  await click("删除「试试新的支付接口」");
  await click("删除");
  await screen.findByText("有 1 条聊天没有删除,因为从中分叉的聊天还需要它们的内容:「试试新的支付接口」");
});
