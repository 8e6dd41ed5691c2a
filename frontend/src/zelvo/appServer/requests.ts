import { firstText, type Members, membersOf } from "../../json";
import { changedPaths, commandLine, fileName, folderOf } from "./words";

/** What Codex wants to do and asks for first. */
export interface ApprovalRequest {
  kind: "exec" | "patch" | "permission" | "tool-input";
  /** What the user reads on the phone: all that is about to happen, and where. */
  summary: string;
  command: string[];
  cwd: string | null;
  files: string[];
  reason: string | null;
  raw: Members;
}

const refusals: Record<string, () => unknown> = {
  "currentTime/read": () => ({ currentTimeAt: Math.floor(Date.now() / 1000) }),
  "mcpServer/elicitation/request": () => ({ action: "decline", content: null, _meta: null }),
  "item/tool/call": () => ({
    success: false,
    contentItems: [{ type: "inputText", text: "手机端暂不支持这个客户端工具调用。" }],
  }),
  "attestation/generate": () => ({ token: "" }),
};

interface Kind {
  describe: (params: Members) => Pick<ApprovalRequest, "kind" | "summary"> & Partial<ApprovalRequest>;
  answer: (approved: boolean, params: Members) => unknown;
}

const decided = (yes: string, no: string) => (approved: boolean) => ({ decision: approved ? yes : no });

export const approvals: Record<string, Kind> = {
  execCommandApproval: { describe: describeCommand, answer: decided("approved", "denied") },
  applyPatchApproval: { describe: describePatch, answer: decided("approved", "denied") },
  "item/commandExecution/requestApproval": {
    describe: describeCommand,
    answer: decided("accept", "decline"),
  },
  "item/fileChange/requestApproval": { describe: describePatch, answer: decided("accept", "decline") },
  "item/permissions/requestApproval": {
    describe: ({ summary, permissions }) => ({
      kind: "permission",
      summary: firstText(summary) ?? `请求额外权限：${JSON.stringify(granted(membersOf(permissions)))}`,
    }),
    answer: (approved, { permissions }) => ({
      permissions: approved ? granted(membersOf(permissions)) : {},
      scope: "turn",
    }),
  },
  "item/tool/requestUserInput": {
    describe: ({ prompt, summary }) => ({
      kind: "tool-input",
      summary: firstText(prompt, summary) ?? "需要你补充信息",
    }),
    answer: () => ({ answers: {} }),
  },
};

/** Nobody was asked: what needs a decision is declined. */
export function defaultAnswer(params: Members, method: string): unknown {
  const answer = refusals[method] ?? (approvals[method] && (() => approvals[method]!.answer(false, params)));
  if (!answer) throw new Error(`unsupported server request: ${method}`);
  return answer();
}

/** What Codex asks for, in words for the user; nothing where the request says nothing. */
export function describeApproval(method: string, params: Members): ApprovalRequest | null {
  if (Object.keys(params).length === 0) return null;
  const { summary, command = [], files = [], ...rest } = approvals[method]!.describe(params);
  const [cwd, reason] = [firstText(params.cwd) ?? null, firstText(params.reason) ?? null];
  const folders = new Set([cwd, ...files.map(folderOf)].filter(Boolean));
  const place = folders.size ? `\n文件夹：${[...folders].join("、")}` : "";
  const names = files.map(fileName);
  return { ...rest, summary: summary + place, command, files: names, cwd, reason, raw: params };
}

function describeCommand({ command }: Members) {
  const words = (Array.isArray(command) ? command : [command]).filter(
    (word): word is string => typeof word === "string",
  );
  const line = commandLine(words);
  const summary = line ? `运行命令：${line}` : "运行一条命令";
  return { kind: "exec", summary, command: words } as const;
}

function describePatch({ fileChanges, changes, grantRoot }: Members) {
  const files = changedPaths(fileChanges ?? changes);
  const root = firstText(grantRoot);
  const summary = files.length
    ? `修改 ${files.length} 个文件（${files.map(fileName).join("、")}）`
    : root
      ? `允许写入 ${fileName(root)}`
      : "修改文件";
  return { kind: "patch", summary, files } as const;
}

const granted = ({ network, fileSystem }: Members) => ({
  ...(network != null && { network }),
  ...(fileSystem != null && { fileSystem }),
});
