import { t } from "../i18n";
import { call } from "../native";
import type { RouteToken } from "../native/contract";

export const appVersion = "0.41.50";

export interface HttpRequest {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string | null;
  timeoutMs?: number;
  /** Makes the native side replace the origin in `url` with that of the network route in use. */
  useActiveRoute?: boolean;
}

export interface HttpResponse {
  status: number;
  ok: boolean;
  headers: Record<string, string>;
  body: string;
}

/**
 * Thrown when a request gets no answer. `name` is "RouteConnectError" if the request certainly never arrived,
 * so that repeating it does no harm.
 */
export class RouteFailure extends Error {
  constructor(
    readonly reason: "connect" | "timeout" | "request" | "other",
    readonly route: RouteToken | null,
  ) {
    super(t("route.failed"));
    this.name = reason === "connect" ? "RouteConnectError" : "AbortError";
  }
}

/**
 * Returns the headers that tell Korvel's service which program sends a request. The native side sends such
 * headers too: see `client_headers` in src/commands/network/network_route/fetch.cpp.
 */
export const clientHeaders = () => ({
  "x-korvel-client": "desktop",
  "x-korvel-client-version": appVersion,
  "x-korvel-client-channel": "web",
  "x-korvel-client-platform": platformOf(navigator.userAgent),
});

function platformOf(userAgent: string) {
  if (/windows/i.test(userAgent)) return "windows";
  if (/mac os|macintosh/i.test(userAgent)) return "macos";
  return /linux|x11/i.test(userAgent) ? "linux" : "unknown";
}

/** Sends a request through the native side, which applies the settings for network routes and the proxy. */
export async function send(request: HttpRequest): Promise<HttpResponse> {
  const {
    url,
    method = "GET",
    headers = {},
    body = null,
    timeoutMs = 20_000,
    useActiveRoute = true,
  } = request;
  try {
    const response = await call("desktop_route_fetch", {
      url,
      method,
      headers,
      body,
      timeoutMs,
      useActiveRoute,
    });
    return { ...response, ok: response.status >= 200 && response.status < 300 };
  } catch (error) {
    throw routeFailure(error) ?? error;
  }
}

function routeFailure(error: unknown): RouteFailure | null {
  if (typeof error !== "string" || !error.startsWith("{")) return null;
  const { cause, route } = JSON.parse(error);
  return new RouteFailure(cause, route);
}
