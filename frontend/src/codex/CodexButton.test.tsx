import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { fillSamples } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import { show } from "../../test/show";
import { CodexButton } from "./CodexButton";

let installed: boolean;

beforeEach(() => {
  fillSamples(bridge, service);
  installed = true;
  bridge.answer("codex_cli_status", () => ({ installed, version: null, path: null }));
});

const click = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));

test("Codex opens in the chosen folder, which is there again the next time", async () => {
  bridge.answerShell("dialog|open", () => "/home/me/project");
  bridge.answer("open_codex_cli", () => {
    throw "directory_unavailable";
  });
  show(<CodexButton />);
  await click("打开 Codex");
  await click("选择文件夹");
  await screen.findByRole("radio", { name: "/home/me/project", checked: true });
  await click("打开");
  await screen.findByText("这个文件夹已不存在，请选择其他文件夹");
  expect(localStorage.getItem("korvel.codexCliDirectories")).toBeNull();

  bridge.answer("open_codex_cli", () => null);
  await click("打开");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect(bridge.callsOf("open_codex_cli").at(-1)).toEqual({
    terminal: "gnome-terminal",
    directory: "/home/me/project",
  });
  await click("打开 Codex");
  await screen.findByRole("radio", { name: /project.*上次使用/, checked: true });
});

test("without Codex the button installs it and tells how far it is", async () => {
  installed = false;
  let finish = (_: null) => {};
  bridge.answer("install_dev_tool", () => new Promise((resolve) => (finish = resolve)));
  show(<CodexButton />);
  await click("安装 Codex");
  await click("安装");
  bridge.emit("dev-tool-install", { tool: "codexCli", stage: "download", percent: 40, step: null });
  bridge.emit("dev-tool-install-log", { tool: "codexCli", lines: ["==> Downloading"] });
  await screen.findByText("正在下载 40%");
  await screen.findByText("==> Downloading");
  installed = true;
  finish(null);
  await screen.findByRole("button", { name: "打开 Codex" });
});
