import { type PlainText, type Text, t, texts } from "../../i18n";
import type { OperationLog, SkillMaterial } from "../../native/contract";

/** The launcher with its arguments, ready for a terminal. */
export function commandLine(path: string, args: string): string {
  if (path.endsWith(".cmd")) return `& '${path.replaceAll("'", "''")}' ${args}`;
  return `'${path.replaceAll("'", "'\\''")}' ${args}`;
}

/** What the user gives to an AI application that is to write a skill for him. */
export function skillRequest({ cliPath, skillPath, content }: SkillMaterial, wish: string): string {
  const line = (args: string) => commandLine(cliPath, args);
  return [
    "请基于 Korvel 的本机 Quenda，帮助我创建一个自己的 Skill。",
    "",
    "我的需求：",
    wish.trim() || "请先询问我希望这个 Skill 完成什么任务。",
    "",
    "请阅读下方配套 Skill，再补齐任务目标、触发条件、输入、工作目录、交付结果、验收方式及需要我确认的操作。",
    "信息齐全后先展示 Skill 草稿，经我确认后再安装到新目录。请勿覆盖或修改 Korvel 配套 Skill 或其他已有 Skill。创建期间不要执行草稿里的业务任务。",
    "",
    "本机接入资料（由 Korvel 提供）：",
    `CLI 路径：${cliPath}`,
    `配套 Skill 路径：${skillPath}`,
    `配套 Skill 标识：${skillPath.split(/[\\/]/).at(-2) || "korvel"}`,
    "需要在支持本机文件读取与命令执行的 AI 应用中使用；普通网页对话不能据此获得本机执行权限。",
    "Korvel 必须保持运行，并启用 Quenda；调用 Codex 时还需中转服务就绪。安装 Skill 不会自动启用这些条件。",
    "",
    "需要检查接入时，只执行以下只读命令，并依据真实输出判断：",
    line("desktop status --json"),
    line("--help"),
    line("codex --help"),
    "不要假定 PATH 已配置。korvel codex 后面的参数原样交给本机 Codex，请按本机帮助核对用法，不要杜撰子命令。",
    "",
    "以下是随当前 Korvel 版本提供的配套 Skill 全文；即使尚未安装，也可作为接入参考：",
    content,
  ].join("\n");
}

const mostEntries = 200;
export const keyOf = ({ id, atMs, method, status }: OperationLog) =>
  JSON.stringify([id, atMs, method, status]);

/** All entries once, the newest last. */
export function merged(known: OperationLog[], more: OperationLog[]): OperationLog[] {
  const all = new Map([...known, ...more].map((entry) => [keyOf(entry), entry]));
  return [...all.values()].sort((a, b) => a.atMs - b.atMs).slice(-mostEntries);
}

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
  const key = `cli.state.${status}`;
  return key in texts ? t(key as Text as "cli.state.running") : status;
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

/** The lines of an entry, as they are shown and copied. */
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
