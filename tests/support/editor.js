"use strict";

// Plays a window of Visual Studio Code: node editor.js EXTENSION FOLDER [untrusted]
// Runs the code of Korvel's extension and prints a line when it is active. A "terminal" is just the
// program in it, started without a shell.

const { spawn } = require("child_process");
const Module = require("module");

const [extension, folder, trust] = process.argv.slice(2);
const vscode = {
  workspace: {
    workspaceFolders: [{ uri: { scheme: "file", fsPath: folder } }],
    isTrusted: trust !== "untrusted",
  },
  window: {
    createTerminal({ cwd, shellPath, shellArgs, env }) {
      const program = spawn(shellPath, shellArgs, { cwd, env: { ...process.env, ...env }, stdio: "ignore" });
      return { show() {}, processId: Promise.resolve(program.pid) };
    },
  },
};
const load = Module._load;
Module._load = (name, ...rest) => (name === "vscode" ? vscode : load(name, ...rest));
require(extension).activate({ subscriptions: [] });
console.log("active");
