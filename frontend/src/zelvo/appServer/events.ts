import { t } from "../../i18n";
import { firstText, listOf, type Members, membersOf } from "../../json";
import { type Notice, notice, noticeOf } from "./notices";
import { commandLine, cut, fileChanges, fileName, unveiled } from "./words";

interface ToolItem {
  id: string;
  kind: "command" | "file-change" | "mcp" | "web-search";
  title: string;
  detail?: string;
  /** Whether the command only reads or searches files. */
  explore?: boolean;
  /** How many files change. */
  files?: number;
}

/** An event of a running turn, as phones show it. */
export type CodexEvent =
  | Notice
  | { type: "thread-started"; threadId: string }
  | { type: "assistant-delta" | "assistant-message"; text: string; itemId: string }
  | { type: "reasoning-delta"; text: string }
  | { type: "tool-output"; id: string; chunk: string }
  | ({ type: "tool-started" } & ToolItem)
  | ({ type: "tool-completed"; ok: boolean } & ToolItem)
  | { type: "token-usage"; id: string; text: string; totalTokens: number; contextWindow: number | null }
  | { type: "diff-updated"; id: string; title: string; diff: string; files?: string[] }
  | { type: "plan-updated"; id: string; explanation: string; steps: { step: string; status: string }[] }
  | { type: "turn-completed" }
  | { type: "error"; message: string };

type Reader = (params: Members, method: string) => CodexEvent | null;

/** Returns what phones show for a notification from Codex's app-server, or null if they show nothing. */
export const eventOf: (method: string, params: Members) => CodexEvent | null = (method, params) =>
  (readers[method] ?? asNotice)(params, method);

const asNotice: Reader = (params, method) => noticeOf(method, params);

/** Returns whether an item is the assistant's answer. In plan mode, the answer is the plan. */
export const isAnswer = ({ type }: Members) => type === "agentMessage" || type === "plan";

const textOf = (value: unknown) => (typeof value === "string" ? value : "");
const idOf = (params: Members) => firstText(params.itemId, params.processId, params.processHandle) ?? "";

const reasoning: Reader = ({ delta, text }) => {
  const said = textOf(delta ?? text);
  return said ? { type: "reasoning-delta", text: said } : null;
};

const output: Reader = (params) => {
  const chunk = textOf(params.delta ?? params.stdin ?? params.message ?? params.chunk);
  return chunk ? { type: "tool-output", id: idOf(params), chunk } : null;
};

const transcript =
  (type: "assistant-delta" | "assistant-message", title: string): Reader =>
  (params, method) => {
    const said = textOf(params.delta ?? params.text);
    if (params.role === "assistant") return said ? { type, text: said, itemId: idOf(params) } : null;
    return notice(method, params, title, said);
  };

const readers: Record<string, Reader> = {
  "thread/started": ({ threadId, thread }) => {
    const known = firstText(threadId, membersOf(thread).id, membersOf(thread).threadId);
    return known ? { type: "thread-started", threadId: known } : null;
  },
  "item/agentMessage/delta": (params) => {
    const text = textOf(params.delta ?? params.text);
    return text ? { type: "assistant-delta", text, itemId: idOf(params) } : null;
  },
  "item/reasoning/textDelta": reasoning,
  "item/reasoning/summaryTextDelta": reasoning,
  "item/commandExecution/outputDelta": output,
  "command/exec/outputDelta": output,
  "process/outputDelta": output,
  "item/fileChange/outputDelta": output,
  "item/commandExecution/terminalInteraction": output,
  "item/mcpToolCall/progress": output,
  "process/exited": (params) => {
    const { exitCode } = params;
    const detail = `exit ${exitCode ?? 0}`;
    return {
      type: "tool-completed",
      id: idOf(params),
      kind: "command",
      title: t("zelvo.event.process"),
      ok: !exitCode,
      detail,
    };
  },
  "item/started": ({ item }) => {
    const tool = toolItem(membersOf(item));
    return tool && { type: "tool-started", ...tool };
  },
  "item/completed": ({ item }) => {
    const done = membersOf(item);
    if (isAnswer(done))
      return { type: "assistant-message", text: textOf(done.text), itemId: textOf(done.id) };
    const tool = toolItem(done);
    const ok = !/fail|error|abort|denied|declined/i.test(textOf(done.status));
    return tool && { type: "tool-completed", ...tool, ok };
  },
  "thread/tokenUsage/updated": ({ tokenUsage }) => tokenUse(membersOf(tokenUsage)),
  "turn/diff/updated": ({ diff }) => ({
    type: "diff-updated",
    id: "turn-diff",
    title: t("zelvo.event.turnDiff"),
    diff: textOf(diff),
  }),
  "item/fileChange/patchUpdated": ({ itemId, changes }) => {
    const files = fileChanges(changes).map(({ path }) => fileName(path));
    const patches = listOf(changes).map(membersOf);
    return {
      type: "diff-updated",
      id: firstText(itemId) ?? "file-change",
      title: files.length ? t("zelvo.event.changing", { n: files.length }) : t("zelvo.event.changingSome"),
      diff: patches.flatMap(({ diff, patch }) => firstText(diff, patch) ?? []).join("\n"),
      files,
    };
  },
  "turn/plan/updated": ({ explanation, plan, steps: list }) => {
    const steps = listOf(plan ?? list)
      .map(membersOf)
      .map(({ step, status }) => ({ step: textOf(step), status: textOf(status) }))
      .filter(({ step }) => step.trim());
    return steps.length
      ? { type: "plan-updated", id: "turn-plan", explanation: textOf(explanation), steps }
      : null;
  },
  "thread/realtime/transcript/delta": transcript("assistant-delta", t("zelvo.event.transcript")),
  "thread/realtime/transcript/done": transcript("assistant-message", t("zelvo.event.transcriptDone")),
  "thread/realtime/error": ({ message }) => ({
    type: "error",
    message: firstText(message) ?? t("zelvo.event.realtimeError"),
  }),
  "turn/completed": () => ({ type: "turn-completed" }),
  error: ({ message, error }) => ({
    type: "error",
    message: firstText(message, membersOf(error).message) ?? t("zelvo.event.serverError"),
  }),
};

function toolItem(item: Members): ToolItem | null {
  const id = textOf(item.id);
  switch (item.type) {
    case "commandExecution": {
      const actions = listOf(item.commandActions ?? item.parsedCmd).map(membersOf);
      const explore = actions.length > 0 && actions.every(({ type }) => looks.includes(textOf(type)));
      const ran = () => t("zelvo.event.ran", { command: cut(unveiled(commandLine(item.command)), 120) });
      const title = (actions.length === 1 && lookTitle(actions[0]!)) || ran();
      return { id, kind: "command", title, detail: textOf(item.cwd), explore };
    }
    case "fileChange": {
      const names = fileChanges(item.changes).map(({ path }) => fileName(path));
      const title = names.length ? t("zelvo.event.edited", { n: names.length }) : t("zelvo.event.editedSome");
      return { id, kind: "file-change", title, detail: names.join("、"), files: names.length };
    }
    case "mcpToolCall": {
      const title = [item.server, item.tool].flatMap((name) => firstText(name) ?? []).join(" · ");
      return { id, kind: "mcp", title: title || t("zelvo.event.tool") };
    }
    case "webSearch": {
      const query = firstText(item.query);
      return {
        id,
        kind: "web-search",
        title: query ? t("zelvo.event.searchedWeb", { query }) : t("zelvo.event.searchedWebSome"),
      };
    }
    default:
      return null;
  }
}

const looks = ["read", "search", "listFiles", "list_files"];

/**
 * Returns a title for a command that only reads or searches files, from Codex's description of the command.
 */
function lookTitle({ type, name, path, query }: Members): string | null {
  const place = firstText(path) && fileName(firstText(path)!);
  const wanted = firstText(query);
  switch (type) {
    case "read": {
      const file = firstText(name) ?? place;
      return file ? t("zelvo.event.read", { file }) : null;
    }
    case "search":
      if (!wanted) return t("zelvo.event.searchedFiles");
      return place ? t("zelvo.event.searchedIn", { place, wanted }) : t("zelvo.event.searched", { wanted });
    case "listFiles":
    case "list_files":
      return place ? t("zelvo.event.listedIn", { place }) : t("zelvo.event.listed");
    default:
      return null;
  }
}

function tokenUse({ total, last, modelContextWindow }: Members): CodexEvent | null {
  const { totalTokens, inputTokens, outputTokens, reasoningOutputTokens } = membersOf(total);
  const part = (label: string, value: unknown, unit = "") =>
    typeof value === "number" ? [`${label} ${value.toLocaleString("en-US")}${unit}`] : [];
  const parts = [
    ...part(t("zelvo.tokens.total"), totalTokens, " tokens"),
    ...part(t("zelvo.tokens.input"), inputTokens),
    ...part(t("zelvo.tokens.output"), outputTokens),
    ...part(t("zelvo.tokens.reasoning"), reasoningOutputTokens || null),
    ...part(t("zelvo.tokens.turn"), membersOf(last).totalTokens),
    ...part(t("zelvo.tokens.window"), modelContextWindow),
  ];
  if (parts.length === 0) return null;
  return {
    type: "token-usage",
    id: "token-usage",
    text: parts.join(" · "),
    totalTokens: Number(totalTokens ?? 0),
    contextWindow: typeof modelContextWindow === "number" ? modelContextWindow : null,
  };
}
