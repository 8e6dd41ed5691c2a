import { t } from "../../i18n";
import { type Members, membersOf } from "../../json";
import type { ZelvoEnvelope } from "../../native/contract";
import {
  anyObject,
  anyText,
  count,
  flag,
  listOf,
  object,
  oneOf,
  optional,
  orNull,
  positive,
  type Rule,
  text,
  upTo,
} from "./rules";

export const protocolMajor = 1;
export const protocolMinor = 5;

/** The features that Korvel announces to phones, so that they know which requests it can answer. */
export const features = [
  "timeline.epoch_seq",
  "turn.idempotency",
  "approval.v1",
  "artifact.stream",
  "notification.intent",
  "ownership.v1",
  "queue.barrier.v1",
  "codex.adopt.v1",
  "attachment.upload.v1",
  "codex.media.v1",
  "codex.models.v1",
  "workspace.git.v1",
  "codex.writer.probe.v1",
  "codex.app-restart.v1",
];

const mebibyte = 1024 * 1024;
const longestPrompt = 1_048_576;

const id = text();
const title = text(4096);
const deliveryState = oneOf("queued", "delivering", "accepted", "delivered", "undelivered", "indeterminate");
const effectState = oneOf("none", "possible", "confirmed");
const operationState = oneOf(
  ...["queued", "waiting_resource", "running", "waiting_approval"],
  ...["succeeded", "failed", "cancelled", "indeterminate"],
);
const approvalState = oneOf("pending", "approved", "denied", "expired");
const owner = oneOf("idle", "zelvo", "local_external", "unknown");
const imageType = oneOf(
  ...["image/png", "image/jpeg", "image/webp", "image/gif", "image/heic", "image/heif"],
);

const operation = object({
  operationId: id,
  clientOperationId: id,
  deviceId: id,
  threadId: id,
  projectId: id,
  prompt: text(longestPrompt),
  deliveryState,
  effectState,
  state: operationState,
  createdAt: count,
  updatedAt: count,
});
const approvalFields = {
  approvalId: id,
  operationId: id,
  threadId: id,
  summary: title,
  state: approvalState,
  expiresAt: count,
};
const approval = object({ ...approvalFields, updatedAt: count });
const thread = object({
  id,
  opaqueThreadToken: id,
  projectId: id,
  epoch: id,
  title,
  state: operationState,
  lastSeq: count,
  updatedAt: count,
  owner,
  ownerGeneration: count,
  ownerReasonCode: optional(id),
  archivedAt: optional(count),
  queueBlockedByOperationId: optional(id),
  latestOperation: orNull(operation),
  pendingApprovals: listOf(approval),
});
const codexThread = object({
  codexThreadId: id,
  projectId: id,
  title,
  updatedAt: count,
  status: optional(anyText()),
});
const model = object({
  id: text(256),
  name: text(256),
  defaultEffort: text(64),
  efforts: listOf(text(64), 32),
});
const artifactFields = {
  artifactId: id,
  threadId: id,
  operationId: id,
  kind: id,
  mime: id,
  digest: id,
  name: text(1024),
  size: count,
};
const eventFields = {
  threadId: id,
  epoch: id,
  kind: id,
  seq: positive,
  createdAt: count,
  payload: anyObject,
};
const event = object(eventFields);

interface Numbered {
  events: { seq: number }[];
  startSeq: number;
  endSeq: number;
}
const fromOne = ({ events }: Numbered) => events.every(({ seq }, index) => seq === index + 1);
const asAnnounced = ({ events, startSeq, endSeq }: Numbered) =>
  events.length === 0 || (events[0]!.seq === startSeq && events.at(-1)!.seq === endSeq);

/** A message can name a thread in two ways: by its id in Korvel's database, or by its id in Codex. */
const eitherThread = { threadId: optional(id), codexThreadId: optional(id) };
const notBoth = ({ threadId, codexThreadId }: Members) => !(threadId && codexThreadId);

const gitPlace = { projectId: id, ...eitherThread };

const bodies: Record<string, Rule> = {
  hello: object({
    protocolMajor: count,
    protocolMinor: count,
    role: oneOf("desktop", "mobile"),
    deviceId: id,
    runtimeId: id,
    features: listOf(id),
    codex: optional(object({ available: flag })),
    maxConcurrentRunners: optional(positive),
  }),
  "protocol.error": object({ code: id, message: id, retryable: flag }),

  "directory.get": object({ includeArchived: optional(flag) }),
  "directory.snapshot": object({
    hosts: listOf(object({ id, online: flag }), 16),
    projects: listOf(object({ id, name: text(1024) }), 500),
    threads: listOf(thread, 500),
    codexThreads: optional(listOf(codexThread, 500)),
  }),
  "codex.history.get": object({ codexThreadId: id }),
  "codex.history.page": object(
    { codexThreadId: id, projectId: id, truncated: flag, events: listOf(event, 2_000) },
    fromOne,
  ),

  "timeline.get": object({ threadId: id, epoch: optional(id), afterSeq: count, limit: upTo(500) }),
  "timeline.page": object(
    {
      threadId: id,
      epoch: id,
      verdict: oneOf("ok", "gap", "epoch_changed"),
      startSeq: count,
      endSeq: count,
      hasNewer: flag,
      events: listOf(event, 500),
    },
    asAnnounced,
  ),
  "thread.subscribe": object({ threadId: id, epoch: optional(id), afterSeq: count }),
  "timeline.event": event,
  "sync.gap": object({ threadId: id, epoch: id, expectedSeq: positive, receivedSeq: positive }),

  "turn.submit": object(
    {
      clientOperationId: id,
      projectId: id,
      prompt: text(longestPrompt),
      ...eitherThread,
      artifactIds: optional(listOf(id)),
      attachmentIds: optional(listOf(id, 8)),
      model: optional(text(256)),
      effort: optional(text(64)),
      forkOnWriterConflict: optional(flag),
    },
    notBoth,
  ),
  "turn.accepted": object({ clientOperationId: id, operationId: id, threadId: id, deliveryState }),
  "turn.cancel": object({ clientOperationId: id, operationId: id, threadId: id }),
  "turn.state": object({
    clientOperationId: id,
    operationId: id,
    threadId: id,
    state: operationState,
    deliveryState,
    effectState,
    codexTurnId: optional(id),
  }),
  "thread.queue.resume": object({ threadId: id, blockerOperationId: id }),
  "thread.queue.state": object(
    { threadId: id, state: oneOf("ready", "blocked"), blockerOperationId: optional(id) },
    ({ state, blockerOperationId }: Members) => (state === "blocked") === (blockerOperationId !== undefined),
  ),

  "approval.resolve": object({
    approvalId: id,
    clientOperationId: id,
    decision: oneOf("approved", "denied"),
  }),
  "approval.state": object(approvalFields),

  "attachment.upload": object({
    uploadId: id,
    name: id,
    digest: id,
    mime: imageType,
    size: upTo(16 * mebibyte),
  }),
  "attachment.stored": object({ uploadId: id, attachmentId: id, name: id, mime: imageType, size: positive }),
  "artifact.list": object({ threadId: id, operationId: optional(id) }),
  "artifact.list.result": object({
    threadId: id,
    operationId: optional(id),
    artifacts: listOf(object(artifactFields)),
  }),
  "artifact.fetch": object({ artifactId: id, requestId: id, thumbnail: flag }),
  "artifact.meta": object(artifactFields),
  "codex.media.fetch": object({ handle: id, requestId: id }),
  "codex.media.ready": object({
    handle: id,
    mime: id,
    name: text(1024),
    size: (size) => count(size) && Number(size) <= 32 * mebibyte,
    width: optional(positive),
    height: optional(positive),
  }),

  "codex.models.get": object(eitherThread),
  "codex.models.list": object({
    models: listOf(model, 200),
    current: object({ model: optional(text(256)), effort: optional(text(64)) }),
  }),
  "codex.writer.probe": object(eitherThread),
  "codex.writer.state": object({ state: (value) => anyText(64)(value) && value !== "" }),
  "codex.restart.probe": anyObject,
  "codex.restart.exec": anyObject,
  "codex.restart.plan": object({
    runningThreads: listOf(object({ codexThreadId: id, title: anyText() }), Infinity),
    appReady: optional(flag),
  }),
  "codex.restart.result": object({ killed: flag, reconnected: flag, detail: anyText() }),

  "workspace.git.get": object(gitPlace, notBoth),
  "workspace.git.change": object(
    { ...gitPlace, branch: text(1024), create: flag, expectedRevision: text(128) },
    notBoth,
  ),
  "workspace.git.state": object(
    {
      isRepository: flag,
      legacyWorkspace: flag,
      changeBlockedReason: optional(text(256)),
      currentBranch: orNull(text(1024)),
      head: orNull(text(128)),
      branches: listOf(text(1024), 10_000),
      revision: anyText(128),
    },
    ({ isRepository, revision }: Members) => isRepository === (revision !== ""),
  ),

  "ownership.get": object({ threadId: id }),
  "ownership.request": object({
    threadId: id,
    generation: count,
    requestedOwner: oneOf("zelvo", "idle"),
  }),
  "ownership.state": object({ threadId: id, owner, generation: count, reasonCode: optional(id) }),
  "presence.update": object({
    activeThreadId: optional(id),
    appState: oneOf("foreground", "background"),
    observedAt: count,
  }),
};

export interface Message {
  id: string;
  type: string;
  body: Members;
}

type Parsed =
  | { kind: "ok"; message: Message }
  | { kind: "malformed" | "unsupported_major" | "unknown_type"; reason: string; id?: string };

/** Checks a message from a phone or to one. If it is invalid, the result says why. */
export function parseMessage(value: unknown): Parsed {
  const { v, id: messageId, type, requestId, replyTo, body } = membersOf(value);
  if (!Number.isSafeInteger(v) || !id(messageId) || !id(type))
    return { kind: "malformed", reason: t("zelvo.message.envelope") };
  const known = { id: messageId as string };
  if (v !== protocolMajor)
    return { kind: "unsupported_major", reason: t("zelvo.message.major", { major: String(v) }), ...known };
  if (![requestId, replyTo].every((value) => value == null || id(value)))
    return { kind: "malformed", reason: t("zelvo.message.ids"), ...known };
  const name = type as string;
  const rule = Object.hasOwn(bodies, name) && bodies[name];
  if (!rule) return { kind: "unknown_type", reason: t("zelvo.message.type", { name }), ...known };
  if (!rule(body)) return { kind: "malformed", reason: t("zelvo.message.body", { name }), ...known };
  return { kind: "ok", message: { ...known, type: name, body: body as Members } };
}

// In bytes. If a message were longer, Korvel's native code would close the connection to the phone.
const longestLine = 4 * mebibyte - 1024;

/** Creates a message to a phone. Throws if the message is invalid or too long. */
export function envelope(type: string, body: object, replyTo?: string): ZelvoEnvelope {
  const message: ZelvoEnvelope = {
    v: protocolMajor,
    id: crypto.randomUUID(),
    type,
    ...(replyTo !== undefined && { replyTo }),
    // Removes members that are undefined.
    body: JSON.parse(JSON.stringify(body)),
  };
  const parsed = parseMessage(message);
  if (parsed.kind !== "ok") throw new Error(parsed.reason);
  if (new TextEncoder().encode(JSON.stringify(message)).length > longestLine)
    throw new Error(`${type} is longer than a phone takes`);
  return message;
}
