import { Problem, textOf } from "../problem";
import { Cancelled } from "../session/gate";
import { session } from "../session/session";
import { originInUse } from "./routes/state";
import { appVersion, clientHeaders, send } from "./transport";

interface Report {
  kind: "render" | "runtime" | "unhandled" | "network" | "api" | "parse" | "auth";
  message: string;
  detail?: string;
  code?: string;
  status?: number;
  path?: string;
  method?: string;
}

const quietMs = 30_000;
const recent = new Map<string, number>();

/**
 * Reports a failure to Korvel's account service. Sends equal reports only once in 30 seconds. Never throws.
 */
export function report({ message, detail, ...entry }: Report) {
  const key = JSON.stringify([entry.kind, entry.code, entry.status, message.slice(0, 200)]);
  const now = Date.now();
  if (now - (recent.get(key) ?? -quietMs) < quietMs) return;
  if (recent.size > 200) for (const [old, at] of recent) if (now - at >= quietMs) recent.delete(old);
  recent.set(key, now);

  const token = session.get().current?.token;
  const record = {
    ...entry,
    message: withoutSecrets(message),
    detail: detail && withoutSecrets(detail),
    appVersion,
    platform: navigator.platform,
  };
  send({
    url: `${originInUse()}/api/log/client`,
    method: "POST",
    headers: {
      "content-type": "application/json",
      ...clientHeaders(),
      ...(token && { authorization: `Bearer ${token}` }),
    },
    body: JSON.stringify(record),
  }).catch(() => {
    // Ignore failures: a failed report can't be reported either.
  });
}

/**
 * Returns a `catch` handler that reports failures without telling the user. `path` says where they happened.
 */
export const reportFrom = (path: string) => (error: unknown) => {
  if (!(error instanceof Cancelled)) report({ kind: "runtime", message: String(error), path });
};

/**
 * Returns the text that the user reads about an error. Also reports the error to the account service, unless
 * it is a `Problem`: an expected error with a message for the user.
 */
export function failureText(error: unknown, path?: string): string {
  if (!(error instanceof Problem)) {
    const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined };
    report({ kind: "runtime", message, detail: stack, path });
  }
  return textOf(error);
}

function withoutSecrets(text: string) {
  return text
    .replace(/\bqoz[a-z]*-[\w-]+/g, "qoz-***")
    .replace(/\b(sk-|kvr_)[\w-]+/g, "$1***")
    .replace(/("(?:api_?key|openai_api_key|authorization|token)"\s*:\s*")(?:\\.|[^"\\])*/gi, "$1***")
    .replace(/\b(bearer)\s+[^\s"',;]+/gi, "$1 ***");
}

/** Reports the errors that no code has caught. */
export function watchForFailures() {
  window.addEventListener("error", ({ message, error }) => {
    report({ kind: "unhandled", message, detail: error?.stack });
  });
  window.addEventListener("unhandledrejection", ({ reason }) => {
    if (reason?.name === "ApiError" || reason?.name === "Cancelled") return;
    report({ kind: "unhandled", message: String(reason?.message ?? reason), detail: reason?.stack });
  });
}
