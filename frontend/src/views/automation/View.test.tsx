import { act, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { bridge } from "../../../test/setup";
import { show } from "../../../test/show";
import { commandLine, merged } from "./rules";
import fill, { status } from "./samples";
import Automation from "./View";

const click = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));

test("a path stays one word of a command", () => {
  expect(commandLine("/home/an n/it's/korvel", "--help")).toBe(`'/home/an n/it'\\''s/korvel' --help`);
  expect(commandLine("C:\\it's\\korvel.cmd", "--help")).toBe("& 'C:\\it''s\\korvel.cmd' --help");
});

test("the log takes each entry once and keeps the newest 200", () => {
  const entries = Array.from({ length: 150 }, (_, n) => ({
    id: "a",
    atMs: n,
    method: "m",
    status: "running",
  }));
  const later = entries.map((entry) => ({ ...entry, atMs: entry.atMs + 100 }));
  const all = merged(entries, later);
  expect([all.length, all[0]!.atMs, all.at(-1)!.atMs]).toEqual([200, 50, 249]);
});

test("access, the skill and the log are in the user's hands", async () => {
  fill(bridge);
  bridge.answer("codex_app_running", () => false);
  const copied: string[] = [];
  const user = userEvent.setup();
  navigator.clipboard.writeText = async (text) => void copied.push(text);
  show(<Automation />);

  await click("安装 Skill");
  await screen.findByText("已安装");
  act(() => bridge.emit("desktop-cli-log", status.logs.at(-1)!));
  act(() =>
    bridge.emit("desktop-cli-log", {
      ...status.logs[0]!,
      atMs: Date.now(),
      status: "completed",
      exitCode: 0,
    }),
  );
  await click("复制记录");
  expect(copied[0]!.match(/更改设置/g)).toHaveLength(1);
  expect(copied[0]).toContain("运行 Codex (exec) · 正常结束 · 退出码 0\n  任务 ");

  await click("创建自己的 Skill");
  await user.type(await screen.findByRole("textbox"), " 整理会议记录 ");
  await click("复制说明");
  expect(copied[1]).toContain("我的需求：\n整理会议记录\n");
  expect(copied[1]).toContain("'/home/ann/.local/bin/korvel' desktop status --json");

  bridge.answer("set_desktop_cli_enabled", () => {
    throw "目标位置已有其他文件，已保留原文件。";
  });
  await user.click(screen.getByRole("switch"));
  await screen.findByText("目标位置已有其他文件，已保留原文件。");
  fill(bridge);
  await user.click(screen.getByRole("switch"));
  await screen.findByText("启用 Quenda 后，Skill 才能使用。");
  await waitFor(() => expect(screen.queryByText("目标位置已有其他文件，已保留原文件。")).toBeNull());
});
