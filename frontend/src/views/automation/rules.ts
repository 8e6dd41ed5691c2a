import { knownText, type PlainText, t } from "../../i18n";
import type { OperationLog, SkillMaterial } from "../../native/contract";

/**
 * Returns a terminal command that runs the program at `path`. The path is quoted, because it may contain
 * spaces.
 */
export function commandLine(path: string, args: string): string {
  if (path.endsWith(".cmd")) return `& '${path.replaceAll("'", "''")}' ${args}`;
  return `'${path.replaceAll("'", "'\\''")}' ${args}`;
}

/**
 * Returns a prompt that asks an AI application to write a skill, which is a set of instructions for such
 * applications. `wish` is the user's idea for the skill.
 */
export function skillRequest({ cliPath, skillPath, content }: SkillMaterial, wish: string): string {
  return t("cli.skillRequest", {
    cliPath,
    skillPath,
    content,
    wish: wish.trim() || t("cli.skillRequest.noWish"),
    skill: skillPath.split(/[\\/]/).at(-2) || "korvel",
    status: commandLine(cliPath, "desktop status --json"),
    help: commandLine(cliPath, "--help"),
    codexHelp: commandLine(cliPath, "codex --help"),
  });
}

const mostEntries = 200;
export const keyOf = ({ id, atMs, method, status }: OperationLog) =>
  JSON.stringify([id, atMs, method, status]);

/** Merges two lists of log entries without duplicates. Keeps only the latest entries, the newest last. */
export function merged(known: OperationLog[], more: OperationLog[]): OperationLog[] {
  const all = new Map([...known, ...more].map((entry) => [keyOf(entry), entry]));
  return [...all.values()].sort((a, b) => a.atMs - b.atMs).slice(-mostEntries);
}

/** What the log says about commands that change something. src/app/commandLine/methods.ts runs them. */
const actions: Record<string, PlainText> = {
  "desktop.service.start": "cli.action.start",
  "desktop.service.stop": "cli.action.stop",
  "desktop.providers.use": "cli.action.provider",
  "desktop.settings.set": "cli.action.setting",
};

function actionOf(method: string): PlainText {
  return method.startsWith("codex.") ? "cli.action.codex" : (actions[method] ?? "cli.action.query");
}

function stateOf({ status, task }: OperationLog): string {
  if (task && status === "completed") return t("cli.processCompleted");
  if (task && status === "failed") return t("cli.processFailed");
  return knownText(`cli.state.${status}`) ?? status;
}

export type Level = "error" | "warning" | "success" | "info";

const levels: Record<string, Level> = {
  failed: "error",
  unknown: "warning",
  exited: "warning",
  cancelled: "warning",
  completed: "success",
};
export const levelOf = ({ status }: OperationLog): Level => levels[status] ?? "info";

/** Returns the texts of a log entry, for the page and for copying. */
export function linesOf(entry: OperationLog) {
  const { id, atMs, method, task, exitCode } = entry;
  const command = task ? ` (${task.command})` : "";
  const code = typeof exitCode === "number" ? ` · ${t("cli.exitCode")} ${exitCode}` : "";
  return {
    time: new Date(atMs).toLocaleString("zh-CN", { hour12: false }),
    text: `${t(actionOf(method))}${command} · ${stateOf(entry)}${code}`,
    details: task ? `${t("cli.taskId")} ${id} · ${t("cli.pid")} ${task.pid} · ${task.cwd}` : null,
  };
}

export const logText = (entries: OperationLog[]) =>
  entries
    .map(linesOf)
    .map(({ time, text, details }) => `${time} ${text}${details ? `\n  ${details}` : ""}`)
    .join("\n");
