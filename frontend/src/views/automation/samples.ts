import type { FakeBridge } from "../../../test/fakeBridge";
import type { DesktopCliStatus, OperationLog } from "../../native/contract";

const at = Date.now() - 600_000;
const run = (status: string, after: number, exitCode?: number): OperationLog => ({
  id: "0f3a9c1e-77aa-4b1e-9d11-2c6d8f0a1b2c",
  atMs: at + after * 1000,
  method: "codex.task",
  status,
  task: { pid: 48213, cwd: "/home/ann/项目/发布手册", command: "exec" },
  exitCode,
});
const request = (method: string, status: string, after: number): OperationLog => ({
  id: `request-${after}`,
  atMs: at + after * 1000,
  method,
  status,
});

export const status: DesktopCliStatus = {
  cliPath: "/home/ann/.local/bin/korvel",
  desktop: {
    cliPath: "/home/ann/.local/bin/korvel",
    codexHome: "/home/ann/.codex",
    desktopRunning: true,
    managementReady: true,
    pages: ["overview"],
    proxyRunning: true,
    relayReady: true,
    version: "0.41.50",
  },
  enabled: true,
  installed: true,
  logs: [
    run("starting", 0),
    run("running", 1),
    request("desktop.providers.use", "completed", 40),
    request("desktop.service.stop", "cancelled", 90),
    run("exited", 120),
    request("desktop.settings.set", "failed", 300),
  ],
  skillConflict: false,
  skillInstalled: false,
  skillInstalledPaths: [],
  skillPath: "/home/ann/.agents/skills/korvel/SKILL.md",
  skillUpdateAvailable: false,
};

export default function fill(bridge: FakeBridge) {
  let now = status;
  const change = (change: Partial<DesktopCliStatus>) => () => (now = { ...now, ...change });
  bridge
    .answer("desktop_cli_controller_ready", () => null)
    .answer("desktop_cli_status", () => now)
    .answer("set_desktop_cli_enabled", ({ enabled }) => change({ enabled })())
    .answer("install_desktop_cli_skill", change({ skillInstalled: true, skillUpdateAvailable: false }))
    .answer("uninstall_desktop_cli_skill", change({ skillInstalled: false }))
    .answer("desktop_cli_skill_material", () => ({
      cliPath: now.cliPath,
      skillPath: now.skillPath,
      content: "# Korvel 本机助手",
    }));
}
