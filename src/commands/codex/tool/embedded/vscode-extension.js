"use strict";

// This extension runs in every window of the editor. Korvel writes its requests into a folder that
// only the user can enter. The window that shows the requested folder opens Codex in a terminal and
// writes an answer.

const fs = require("fs");
const os = require("os");
const path = require("path");
const vscode = require("vscode");

const requests = path.join(os.homedir(), ".korvel", "vscode-launch");
const longestWaitMs = 60_000;

function showsFolder(directory) {
  const folders = vscode.workspace.workspaceFolders ?? [];
  if (vscode.workspace.workspaceFile || folders.length !== 1 || folders[0].uri.scheme !== "file")
    return false;
  return fs.realpathSync(folders[0].uri.fsPath) === fs.realpathSync(directory);
}

/** Returns the request in the file, or null if it isn't meant for this window. */
function read(file) {
  try {
    const request = JSON.parse(fs.readFileSync(file, "utf8"));
    const texts = [request.directory, request.executable];
    if (!texts.every((text) => typeof text === "string" && path.isAbsolute(text))) return null;
    if (!(Math.abs(Date.now() - request.createdAtMs) <= longestWaitMs)) return null;
    return showsFolder(request.directory) ? request : null;
  } catch {
    return null; // The file is gone, or isn't from Korvel.
  }
}

/** Several windows may show the same folder. The one that can rename the request answers it. */
function claim(file, taken) {
  try {
    fs.renameSync(file, taken);
    return true;
  } catch {
    return false;
  }
}

/** Keeps Codex from sending its requests for Korvel's port on this computer to the user's proxy. */
function proxyExceptions({ NO_PROXY, no_proxy }) {
  const withLoopback = (hosts) => [hosts, "127.0.0.1", "localhost"].filter(Boolean).join(",");
  return {
    NO_PROXY: withLoopback(NO_PROXY ?? no_proxy),
    no_proxy: withLoopback(no_proxy ?? NO_PROXY),
  };
}

async function open({ directory, executable, codexHome }) {
  if (!vscode.workspace.isTrusted) return "untrusted";
  // The editor starts the program without a shell, so nobody can hide commands in these texts.
  const terminal = vscode.window.createTerminal({
    name: "Codex",
    cwd: directory,
    shellPath: executable,
    shellArgs: [],
    env: {
      ...proxyExceptions(process.env),
      ...(typeof codexHome === "string" && { CODEX_HOME: codexHome }),
    },
  });
  terminal.show();
  return (await terminal.processId) ? "opened" : null;
}

async function look() {
  if (!fs.existsSync(requests)) return;
  for (const name of fs.readdirSync(requests)) {
    const id = /^([0-9a-f-]{36})\.json$/.exec(name)?.[1];
    const request = id && read(path.join(requests, name));
    if (!request || !claim(path.join(requests, name), path.join(requests, `${id}.taken`))) continue;
    const status = await open(request);
    if (status)
      fs.writeFileSync(path.join(requests, `${id}.result`), JSON.stringify({ status }), { mode: 0o600 });
  }
}

exports.activate = (context) => {
  // Don't watch the folder: large projects use up the system's file watches, and the folder may be
  // deleted and created again.
  const timer = setInterval(() => look().catch((error) => console.error(`[korvel] ${error}`)), 500);
  context.subscriptions.push({ dispose: () => clearInterval(timer) });
};
