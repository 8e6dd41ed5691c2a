import { t } from "../../i18n";
import { firstText, type Members, membersOf } from "../../json";
import { call } from "../../native";
import { commandLine, commandWords, fileChanges, fileName, folderOf, unveiled } from "./words";

/** Something that Codex may only do with the user's permission. */
export interface ApprovalRequest {
  kind: "exec" | "patch" | "permission" | "tool-input";
  /** What the user reads on the phone: everything that Codex is about to do, and in which folder. */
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

interface Description extends Pick<ApprovalRequest, "kind" | "summary"> {
  command?: string[];
  files?: string[];
  /** The folders that the request concerns, besides Codex's working folder. */
  folders?: string[];
  /** The files that Codex wants to write. */
  written?: string[];
}

interface Kind {
  describe: (params: Members) => Description;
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
      summary: firstText(summary) ?? permissionText(permissions),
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

/** Answers a request from Codex without asking the user. Requests for the user's permission are denied. */
export function defaultAnswer(params: Members, method: string): unknown {
  const answer = refusals[method] ?? (approvals[method] && (() => approvals[method]!.answer(false, params)));
  if (!answer) throw new Error(`unsupported server request: ${method}`);
  return answer();
}

/** Describes a request for the user. Returns null if the request doesn't say what Codex wants. */
export async function describeApproval(method: string, params: Members): Promise<ApprovalRequest | null> {
  if (Object.keys(params).length === 0) return null;
  const { kind, summary, command = [], files = [], ...places } = approvals[method]!.describe(params);
  const [cwd, reason] = [firstText(params.cwd) ?? null, firstText(params.reason) ?? null];
  const named = [cwd ?? "", ...(places.folders ?? [])].map(destination);
  const found = await Promise.all([...named, ...(places.written ?? []).map(placeOf)]);
  const folders = [...new Set(found)].filter(Boolean).join("、");
  const all = summary + (folders && t("zelvo.ask.folders", { folders }));
  return { kind, summary: unveiled(all), command, files, cwd, reason, raw: params };
}

/**
 * Returns where an absolute path leads after following all symbolic links. Relative paths begin in Codex's
 * working folder, and are returned unchanged.
 */
const destination = async (path: string) =>
  path.startsWith("/") ? await call("path_destination", { path }) : path;

/**
 * Returns the folder in which a file will be written. If the file is a link to a file with another name,
 * returns the path of that other file.
 */
async function placeOf(file: string) {
  const written = await destination(file);
  return fileName(written) === fileName(file) ? folderOf(written) : written;
}

function describeCommand({ command, additionalPermissions }: Members) {
  const line = commandLine(command);
  const steps = [line ? t("zelvo.ask.command", { line }) : t("zelvo.ask.commandSome")];
  if (additionalPermissions) steps.push(permissionText(additionalPermissions));
  return { kind: "exec", summary: steps.join("\n"), command: commandWords(command) } as const;
}

function describePatch(params: Members): Description {
  const changes = fileChanges(params.fileChanges ?? params.changes);
  const root = firstText(params.grantRoot);
  const steps = (["update", "add", "move", "delete"] as const).flatMap((does) => {
    const files = changes.filter((change) => change.does === does);
    const names = files.map(({ path, to }) => (to ? `${fileName(path)} → ${to}` : fileName(path))).join("、");
    return files.length ? t(`zelvo.ask.files.${does}`, { n: files.length, names }) : [];
  });
  if (root) steps.push(t("zelvo.ask.folder", { name: fileName(root) }));
  return {
    kind: "patch",
    summary: steps.join("，") || t("zelvo.ask.filesSome"),
    files: changes.map(({ path }) => fileName(path)),
    folders: [...changes.map(({ path }) => folderOf(path)), root ?? ""],
    written: changes.flatMap(({ path, does, to }) => (does === "delete" ? [] : (to ?? path))),
  };
}

const permissionText = (permissions: unknown) =>
  t("zelvo.ask.permission", { wanted: JSON.stringify(granted(membersOf(permissions))) });

const granted = ({ network, fileSystem }: Members) => ({
  ...(network != null && { network }),
  ...(fileSystem != null && { fileSystem }),
});
