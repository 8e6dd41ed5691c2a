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
  // The list of terminals appears a moment after the dialog, and then gets the focus.
  await waitFor(() => expect(document.activeElement).toBe(screen.getByLabelText("终端")));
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

test("the editor gets its extension first, and is offered again when it has lost it", async () => {
  localStorage.setItem("korvel.codexCliDirectories", '{"directories":["/home/me/project"]}');
  bridge.answer("list_terminal_apps", () => [{ id: "vscode", name: "Visual Studio Code", kind: "vscode" }]);
  bridge.answer("vscode_bridge_status", () => {
    throw "no answer";
  });
  show(<CodexButton />);
  await click("打开 Codex");
  await screen.findByText("暂时无法检查 VS Code 扩展");
  bridge.answer("vscode_bridge_status", () => ({ ready: false, installedVersion: "0.9.0" }));
  await click("重试");
  expect(await screen.findByRole("button", { name: "打开" })).toHaveProperty("disabled", true);

  bridge.answer("install_vscode_bridge", () => {
    throw "vscode_install_unverified";
  });
  await click("更新扩展");
  await screen.findByText("扩展没有安装成功，请重试");
  bridge.answer("install_vscode_bridge", () => ({ ready: true, installedVersion: "1.0.0" }));
  await click("更新扩展");
  await waitFor(() => expect(screen.queryByRole("button", { name: "更新扩展" })).toBeNull());

  bridge.answer("open_codex_cli", () => {
    throw "vscode_workspace_untrusted";
  });
  await click("打开");
  await screen.findByText(/VS Code 还没有信任这个文件夹/);
  bridge.answer("vscode_bridge_status", () => ({ ready: false, installedVersion: null }));
  bridge.answer("open_codex_cli", () => {
    throw "vscode_bridge_required";
  });
  await click("打开");
  await screen.findByRole("button", { name: "安装扩展" });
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
