import { t } from "../../i18n";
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
    contentItems: [{ type: "inputText", text: t("zelvo.ask.noTool") }],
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
      summary:
        firstText(summary) ??
        t("zelvo.ask.permission", { wanted: JSON.stringify(granted(membersOf(permissions))) }),
    }),
    answer: (approved, { permissions }) => ({
      permissions: approved ? granted(membersOf(permissions)) : {},
      scope: "turn",
    }),
  },
  "item/tool/requestUserInput": {
    describe: ({ prompt, summary }) => ({
      kind: "tool-input",
      summary: firstText(prompt, summary) ?? t("zelvo.ask.input"),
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
  const place = folders.size ? t("zelvo.ask.folders", { folders: [...folders].join("、") }) : "";
  const names = files.map(fileName);
  return { ...rest, summary: summary + place, command, files: names, cwd, reason, raw: params };
}

function describeCommand({ command }: Members) {
  const words = (Array.isArray(command) ? command : [command]).filter(
    (word): word is string => typeof word === "string",
  );
  const line = commandLine(words);
  const summary = line ? t("zelvo.ask.command", { line }) : t("zelvo.ask.commandSome");
  return { kind: "exec", summary, command: words } as const;
}

function describePatch({ fileChanges, changes, grantRoot }: Members) {
  const files = changedPaths(fileChanges ?? changes);
  const root = firstText(grantRoot);
  const summary = files.length
    ? t("zelvo.ask.files", { n: files.length, names: files.map(fileName).join("、") })
    : root
      ? t("zelvo.ask.folder", { name: fileName(root) })
      : t("zelvo.ask.filesSome");
  return { kind: "patch", summary, files } as const;
}

const granted = ({ network, fileSystem }: Members) => ({
  ...(network != null && { network }),
  ...(fileSystem != null && { fileSystem }),
});
