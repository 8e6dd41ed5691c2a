import { t } from "../i18n";
import { codexWaits, type ServiceState } from "./control";
import { driftParts, isReplaced, outsideOwner } from "./rules";

/** What the service's state means for the user, and what the user can do about it. */
interface Summary {
  look: "on" | "off" | "busy" | "warn" | "failed";
  title: string;
  /** A shorter title, for places with little room. */
  short?: string;
  text: string;
  /** An additional text, shown in a smaller font. */
  note?: string;
  /** The label of the button for what the user can do next, or null if there is no button. */
  action: string | null;
}

export function summaryOf(state: ServiceState): Summary {
  const { phase, failure, status, restoreFailure } = state;
  if (phase === "starting")
    return { look: "busy", title: t("service.starting"), text: t("service.startingText"), action: null };
  if (phase === "stopping")
    return { look: "busy", title: t("service.stopping"), text: t("service.stoppingText"), action: null };
  if (phase === "error")
    return {
      look: "failed",
      title: t(failure?.during === "stopping" ? "provision.stopFailedTitle" : "provision.failedTitle"),
      text:
        t("provision.failed", { error: failure?.text ?? "" }) +
        (restoreFailure ? t("service.leftoverToo") : ""),
      note: failure?.during === "starting" && !restoreFailure ? noteOf(state) : undefined,
      action: t("common.retry"),
    };
  if (restoreFailure)
    return {
      look: "failed",
      title: t("service.leftoverTitle"),
      short: t("service.leftoverTitle.short"),
      text: restoreFailureText(restoreFailure),
      action: t("common.retry"),
    };
  if (phase === "active" && status?.configReadable === false)
    return {
      look: "failed",
      title: t("service.unreadableTitle"),
      short: t("service.unreadableTitle.short"),
      text: t("service.unreadable"),
      action: null,
    };
  if (outsideOwner(status) || isReplaced(status))
    return {
      look: "warn",
      title: t("service.externalOwner"),
      short: t("service.externalOwner.short"),
      text: t("service.externalOwner.hint"),
      action: t("service.takeOver"),
    };
  if (status?.configOwner && status.linkDrift.length)
    return {
      look: "warn",
      title: t("service.linkDriftTitle"),
      short: t("service.linkDriftTitle.short"),
      text: t("service.linkDrift", {
        parts: driftParts(status.linkDrift)
          .map((part) => t(part))
          .join(t("service.drift.and")),
      }),
      action: t("service.turnOnAgain"),
    };
  if (phase === "active")
    return { look: "on", title: t("service.active"), text: t("service.activeText"), action: null };
  return {
    look: "off",
    title: t("service.stopped"),
    text: t("service.stoppedText"),
    action: t("service.turnOn"),
  };
}

/**
 * Returns a text that says why Codex's configuration couldn't be restored, and that Codex can't work
 * meanwhile.
 */
export const restoreFailureText = (reason: string) =>
  t("service.leftover", { reason: reason.replace(/。$/, "") });

function noteOf(state: ServiceState) {
  // If Korvel can't read Codex's config.toml, Codex can't either. So this note asks the user to correct the
  // file.
  if (state.status?.configReadable === false) return t("provision.unreadableNote");
  if (codexWaits(state)) return t("provision.waitingNote");
  return t(state.failure?.offline ? "provision.offlineNote" : "provision.failedNote");
}
