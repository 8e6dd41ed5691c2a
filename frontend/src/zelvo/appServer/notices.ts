import { knownText, t } from "../../i18n";
import { firstText, type Members, membersOf } from "../../json";

export interface Notice {
  type: "notice";
  level: "info" | "warning" | "danger";
  title: string;
  message: string;
  id: string;
}

/** The levels of notifications that are more important than "info". */
const levels: Record<string, Notice["level"]> = {
  "thread/deleted": "warning",
  "thread/closed": "warning",
  "model/rerouted": "warning",
  warning: "warning",
  guardianWarning: "danger",
  deprecationNotice: "warning",
  configWarning: "warning",
  "windows/worldWritableWarning": "warning",
};

/**
 * Returns a notice about an event that isn't part of the conversation, or null if there is nothing to show.
 * The notice contains Codex's text, or a standard sentence if Codex sends none.
 */
export function noticeOf(method: string, params: Members): Notice | null {
  if (method === "thread/status/changed") {
    // Codex sends an object with a type. Older versions send only the type.
    const status = firstText(membersOf(params.status).type, params.status);
    const state = status ? (knownText(`zelvo.threadState.${status}`) ?? status) : t("zelvo.threadChanged");
    return notice(method, params, t("zelvo.threadState"), state);
  }
  const title = knownText(`zelvo.notice.${method}`);
  const sentence = knownText(`zelvo.notice.${method}.text`);
  if (!title || !sentence) return null;
  const words = method === "model/rerouted" ? newModel(params) : textOfCodex(params);
  const failed = method === "hook/completed" && /fail|error/i.test(String(statusOf(params)));
  return notice(method, params, title, words ?? sentence, failed ? "warning" : levels[method]);
}

export function notice(
  method: string,
  params: Members,
  title: string,
  message: string,
  level: Notice["level"] = "info",
): Notice | null {
  const id = firstText(params.itemId, membersOf(params.run).id) ?? method;
  return message.trim() ? { type: "notice", level, title, message, id } : null;
}

const statusOf = ({ status, run }: Members) => status ?? membersOf(run).status;

const textOfCodex = (params: Members) =>
  firstText(
    ...[params.threadName, params.name, params.objective, membersOf(params.goal).objective],
    ...[params.path, params.message, params.summary, statusOf(params), params.reason],
  );

function newModel({ fromModel, toModel, reason }: Members) {
  const [from, to, why] = [firstText(fromModel), firstText(toModel), firstText(reason)];
  return from && to && `${from} → ${to}${why ? `（${why}）` : ""}`;
}
