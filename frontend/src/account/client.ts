import { t } from "../i18n";
import { isLike } from "../json";
import { call } from "../native";
import { Problem } from "../problem";
import { refusedToken, session, workspaceId } from "../session/session";
import { answerCount, noteAnswer } from "./outage";
import { report } from "./reporter";
import { routes } from "./routes/client";
import { clientHeaders, type HttpRequest, type HttpResponse, RouteFailure, send } from "./transport";

interface Details {
  kind: "business" | "http" | "parse";
  code: string;
  status: number;
  detail: string;
  path: string;
  method: string;
}

/** Thrown when the account service answers with an error or with unusable data. */
export class ApiError extends Problem {
  override name = "ApiError";
  readonly kind: Details["kind"];
  readonly code: string;
  readonly status: number;
  readonly detail: string;
  readonly path: string;
  readonly method: string;

  constructor(message: string, details: Details) {
    super(message);
    this.kind = details.kind;
    this.code = details.code;
    this.status = details.status;
    this.detail = details.detail;
    this.path = details.path;
    this.method = details.method;
  }
}

/** Thrown when the account service doesn't answer a request. */
export class RelayOfflineError extends Problem {
  override name = "RelayOfflineError";
  /**
   * `shownCentrally` is true during an outage, which a banner reports. It is false if only this request has
   * failed. The view must then show the error itself.
   */
  constructor(override readonly shownCentrally = true) {
    super(t("error.network"));
  }
}

interface Options {
  /** Sent as JSON. */
  body?: object;
  /** Whose token to send: the signed-in user's, none, or the given one. */
  as?: "user" | "nobody" | { token: string };
  timeoutMs?: number;
  /** An example answer. If the real answer lacks a member that the example has, the request fails. */
  needs?: object;
}

/** Sends a request to Korvel's account service. `path` is the path on the server, such as "/api/account". */
export async function request<Body = unknown>(
  method: string,
  path: string,
  options: Options = {},
): Promise<Body> {
  const { as = "user", body, timeoutMs } = options;
  const token = as === "user" ? session.get().current?.token : as === "nobody" ? undefined : as.token;
  await routes.ready();
  const response = await sendOnWorkingRoute(path, {
    method,
    headers: {
      "content-type": "application/json",
      ...clientHeaders(),
      ...(token && { authorization: `Bearer ${token}`, "x-workspace-id": workspaceId.get() }),
    },
    body: body && JSON.stringify(body),
    timeoutMs,
  });
  return read(response, method, path, token, options.needs);
}

async function sendOnWorkingRoute(path: string, options: Omit<HttpRequest, "url"> & { method: string }) {
  const attempt = (origin: string): Promise<HttpResponse | RouteFailure> =>
    send({ ...options, url: origin + path }).catch((error) => {
      if (error instanceof RouteFailure) return error;
      throw error;
    });

  const answered = (response: HttpResponse) => {
    noteAnswer(true);
    return response;
  };

  const answersBefore = answerCount();
  const first = await attempt(routes.origin());
  if (!(first instanceof RouteFailure)) return answered(first);
  const movedOn = await leaveRoute(first);
  // Repeat the request only if it certainly never arrived, or if repeating it does no harm.
  const repeatable = first.reason === "connect" || ["GET", "HEAD", "OPTIONS"].includes(options.method);
  const last = movedOn && repeatable ? await attempt(routes.origin()) : first;
  if (!(last instanceof RouteFailure)) return answered(last);
  // If other requests got answers in the meantime, this timeout doesn't count as an outage.
  const othersAnswered = last.reason === "timeout" && answerCount() > answersBefore;
  if (!othersAnswered) noteAnswer(false);

  const message = t(last.reason === "timeout" ? "request.timeout" : "request.unreachable");
  report({ kind: "network", message, path, method: options.method });
  throw new RelayOfflineError(!othersAnswered);
}

/**
 * Reports a failed network route to the native side, which then looks for one that works. Returns whether it
 * has found one.
 */
async function leaveRoute({ route }: RouteFailure): Promise<boolean> {
  // Ignore failures: the caller reports the failed request anyway.
  const state = route && (await call("failover_network_route", { failed: route }).catch(() => null));
  if (state) routes.accept(state, "failover");
  return Boolean(state);
}

const endedSession: Record<number, string[]> = {
  401: ["unauthorized", "session_superseded", "device_session_required"],
  403: ["device_mismatch"],
};

function read<Body>(
  { status, ok, body }: HttpResponse,
  method: string,
  path: string,
  token?: string,
  needs?: object,
): Body {
  const parsed = parse(body);
  if (ok) {
    if (needs ? isLike(parsed, needs) : parsed !== undefined || !body) return parsed as Body;
    report({ kind: "parse", message: t("request.notJson", { method, path }), status, path, method });
    const detail = body.slice(0, 500);
    throw new ApiError(t("error.unexpected"), {
      kind: "parse",
      code: "parse_error",
      status,
      detail,
      path,
      method,
    });
  }

  const { code = `http_${status}`, message } = parsed?.error ?? {};
  if (token && token === session.get().current?.token && endedSession[status]?.includes(code)) {
    report({ kind: "auth", message: t("request.signedOut", { code }), code, status, path, method });
    refusedToken.set(token);
  }
  const business = status >= 400 && status < 500 && message;
  throw new ApiError(business || t(status >= 500 ? "error.server" : "error.unexpected"), {
    kind: business ? "business" : "http",
    detail: message ?? body.slice(0, 500),
    code,
    status,
    path,
    method,
  });
}

function parse(text: string) {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
