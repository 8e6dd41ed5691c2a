import { request } from "../account/client";
import { reportFrom } from "../account/reporter";
import { t } from "../i18n";
import { call } from "../native";
import { succeeds } from "../waiting";
import { type Change, followChanges } from "./changes";

/** An event for which the phone shows a notification, even if its app isn't open. */
interface Intent {
  operationId: string;
  threadId: string;
  kind: "approval_required" | "turn_completed" | "recoverable_error";
  dedupeKey: string;
}

const drainMs = 5_000;
const mostAtOnce = 20;

const kinds: Record<string, Intent["kind"]> = {
  succeeded: "turn_completed",
  failed: "recoverable_error",
  indeterminate: "recoverable_error",
};

function intentOf(change: Change): Intent | null {
  if (change.kind === "approval") {
    const { approvalId, operationId, threadId, state } = change.approval;
    const dedupeKey = `approval:${approvalId}:pending`;
    return state === "pending" ? { operationId, threadId, kind: "approval_required", dedupeKey } : null;
  }
  if (change.kind !== "operation") return null;
  const { operationId, threadId, state } = change.operation;
  const kind = kinds[state];
  return kind ? { operationId, threadId, kind, dedupeKey: `operation:${operationId}:${kind}` } : null;
}

/** Returns whether the phone is showing this thread to its user. */
type Shows = (phoneDeviceId: string, threadId: string) => boolean;

/**
 * Notifies phones when Codex asks for permission, has finished or has failed, until the returned function is
 * called. Each notification is stored before it is sent, so none gets lost.
 */
export function keepNotifying(shows: Shows): () => void {
  const look = () => void drain().catch(tell);
  const stop = followChanges((change) => {
    const intent = intentOf(change);
    if (intent) record(intent, shows).catch(tell);
  });
  look();
  const timer = setInterval(look, drainMs);
  return () => {
    stop();
    clearInterval(timer);
  };
}

async function record({ operationId, threadId, kind, dedupeKey }: Intent, shows: Shows) {
  const target = await call("zelvo_notification_target", { operationId });
  if (target.threadId !== threadId) throw new Error(t("zelvo.wrongThread"));
  const { phoneDeviceId: deviceId, opaqueThreadToken } = target;
  if (shows(deviceId, threadId)) return;
  const notificationId = crypto.randomUUID();
  await call("zelvo_enqueue_notification", {
    input: { notificationId, deviceId, eventType: kind, opaqueThreadToken, dedupeKey },
  });
  await drain();
}

let draining: Promise<void> | null = null;

/** Sends all notifications that are due. If a call is already sending them, waits for that call instead. */
const drain = () => (draining ??= deliver().finally(() => (draining = null)));

async function deliver() {
  const claimed = await call("zelvo_claim_notifications", { limit: mostAtOnce });
  for (const { notificationId, eventType: kind, deviceId: phoneDeviceId, opaqueThreadToken } of claimed) {
    const body = { notificationId, kind, phoneDeviceId, opaqueThreadToken };
    const delivered = await succeeds(request("POST", "/api/zelvo/notifications", { body }));
    // Store the result. After a failure, the database decides when to try again.
    await call(delivered ? "zelvo_complete_notification" : "zelvo_fail_notification", { notificationId });
  }
}

const tell = reportFrom("zelvo.notices");
