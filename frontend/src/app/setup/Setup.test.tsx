import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../test/app";
import { fillSamples } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { session } from "../../session/session";
import { setupPassed } from "./Setup";

let installed: boolean;

beforeEach(() => {
  fillSamples(bridge, service);
  setupPassed.set(false);
  session.set({ phase: "signedOut", current: null });
  installed = false;
  bridge.answer("codex_cli_status", () => ({ installed, version: null, path: null }));
});

const click = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));
const heading = (name: string) => screen.findByRole("heading", { level: 1, name });

test("who has no Codex installs it first, and isn't asked again", async () => {
  bridge.answer("install_dev_tool", () => {
    installed = true;
    return null;
  });
  const { unmount } = render(<App />);
  await heading("先安装 Codex");
  await click("安装 Codex");
  await click("安装");
  await heading("Codex 已就绪");
  await userEvent.keyboard("{Enter}");
  await heading("登录 Korvel");
  unmount();
  render(<App />);
  await heading("登录 Korvel");
});

test("who goes on without Codex is asked again at the next start", async () => {
  render(<App />);
  await click("跳过，直接登录");
  await waitFor(() => screen.getByRole("dialog"));
  await userEvent.click(screen.getAllByRole("button", { name: "跳过，直接登录" }).at(-1)!);
  await heading("登录 Korvel");
  expect(localStorage.getItem("korvel.envReady")).toBeNull();
});

test("a failed search says why, and the next one may find it", async () => {
  bridge.answer("detect_codex_app", () => {
    throw "检测任务失败: 磁盘错误";
  });
  render(<App />);
  await heading("没有查到 Codex");
  await screen.findByText("检测任务失败: 磁盘错误");
  fillSamples(bridge, service);
  await click("重新检查");
  await heading("Codex 已就绪");
});
