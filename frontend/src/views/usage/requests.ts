import type { ProxyEvent, ProxyFailure } from "../../native/contract";

/** The largest number of requests that the page shows. */
export const mostShown = 12;

/** What the proxy's events have reported about a request so far. */
export interface Request extends ProxyEvent {
  startedAtMs: number;
  done: boolean;
}

type Fields = (keyof ProxyEvent)[];

const whileRunning: Fields = [
  "phase",
  "bytesSent",
  "encoding",
  "images",
  "files",
  "assetBytes",
  "assetBytesAfter",
  "bytesOut",
  "tokensOut",
];

/**
 * The last event of a request replaces these fields even if it has null for them, because earlier events
 * contain only preliminary values.
 */
const atTheEnd: Fields = [
  "status",
  "failure",
  "durMs",
  "bytesSent",
  "encoding",
  "bytesOut",
  "inputTokens",
  "cachedTokens",
  "tokensOut",
];

const only = (event: ProxyEvent, fields: Fields) =>
  Object.fromEntries(fields.map((field) => [field, event[field]]));

const present = (values: object) =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== null));

/**
 * Adds what an event reports to the list of requests. Returns the new list, with the newest request first.
 */
export function withEvent(requests: Request[], event: ProxyEvent): Request[] {
  const { id, kind, atMs } = event;
  const add = (done: boolean) => [{ ...event, startedAtMs: atMs, done }, ...requests].slice(0, mostShown);

  // The proxy numbers its requests from 1 whenever it is started, so two requests may have the same id.
  const same = requests.filter((request) => request.id === id);
  if (kind === "start") return same.some((request) => request.startedAtMs === atMs) ? requests : add(false);

  const ends = kind !== "phase" && kind !== "progress";
  const running = same.find((request) => !request.done);
  if (!running) return ends && !same.some((request) => request.atMs === atMs) ? add(true) : requests;
  const news = ends
    ? { ...present(event), ...only(event, atTheEnd), done: true }
    : present(only(event, whileRunning));
  return requests.map((request) => (request === running ? { ...running, ...news } : request));
}

export const hasFailed = ({ done, failure, status }: Request) =>
  done && (failure !== null || (status ?? 0) >= 400);

type RequestKind = "image" | "chat" | "models" | "other";

const kinds: [RegExp, RequestKind][] = [
  [/\/images\/(generations|edits)\/*$/, "image"],
  [/\/(responses|chat\/completions|messages)\/*$/, "chat"],
  [/\/models\/*$/, "models"],
];

export const kindOf = (path: string): RequestKind =>
  kinds.find(([ending]) => ending.test(path))?.[1] ?? "other";

/** The proxy's codes for failures, each with the view where the user can do something about it. */
const reported = {
  net_dns: "connection",
  net_tls: "connection",
  net_refused: "connection",
  net_timeout: "connection",
  net_unreachable: "connection",
  stream_interrupted: null,
  too_large: null,
  read_limit: null,
  client_aborted: null,
  compaction_failed: null,
  bad_method: null,
} as const satisfies Record<ProxyFailure | "bad_method", "connection" | null>;

type Reported = keyof typeof reported;

interface Failure {
  code: Reported | ReturnType<typeof meaningOf> | "service_auth" | "service_balance";
  remedy: "connection" | "billing" | null;
}

/** Returns why a request failed: the proxy's own code, or else what the response's status means. */
export function failureOf({
  failure,
  status,
  upstreamId,
}: Pick<ProxyEvent, "failure" | "status" | "upstreamId">): Failure {
  if (failure && Object.hasOwn(reported, failure)) {
    return { code: failure as Reported, remedy: reported[failure as Reported] };
  }
  const code = meaningOf(status ?? 0);
  // A relay service has a key and a balance of its own. So these failures get texts of their own, and no link
  // to the billing of Korvel's service.
  if (upstreamId && (code === "auth" || code === "balance")) return { code: `service_${code}`, remedy: null };
  return { code, remedy: code === "balance" ? "billing" : null };
}

function meaningOf(status: number) {
  if (status === 401 || status === 403) return "auth";
  if (status === 402) return "balance";
  if (status === 429) return "rate_limited";
  if (status >= 500) return "server";
  return status >= 400 ? "rejected" : "unknown";
}

export interface Stage {
  name: "prepare" | "network" | "gateway" | "upstream" | "wait" | "receive";
  ms: number;
}

export const shortestStageMs = 100;

/** Returns how long each stage of a request took. Returns null if that isn't known, or for short requests. */
export function stagesOf(request: Request): Stage[] | null {
  const { durMs, ttfbMs, readyMs, gwMs, upMs } = request;
  if (!request.done || durMs === null || ttfbMs === null || readyMs === null || durMs < 1000) return null;
  const assets = request.assetsMs ?? 0;
  const upload = request.uploadMs ?? 0;
  const wait = ttfbMs - readyMs - upload;
  const receive = durMs - ttfbMs;
  if (readyMs < assets || upload < 0 || wait < 0 || receive < 0) return null;

  const network = wait - (gwMs ?? 0) - (upMs ?? 0);
  const split = gwMs !== null && upMs !== null && gwMs >= 0 && upMs >= 0 && network >= 0;
  const waiting: Stage[] = split
    ? [
        { name: "network", ms: network },
        { name: "gateway", ms: gwMs },
        { name: "upstream", ms: upMs },
      ]
    : [{ name: "wait", ms: wait }];
  return [{ name: "prepare", ms: readyMs + upload }, ...waiting, { name: "receive", ms: receive }];
}

/**
 * Returns how many percent of the input tokens were cached: 0 only if none were, and 100 only if all were.
 */
export function cachedPercent(input: number, cached: number): number {
  const percent = Math.round((100 * Math.min(cached, input)) / input);
  if (percent === 100 && cached < input) return 99;
  return percent === 0 && cached > 0 ? 1 : percent;
}

/** Returns by how much compression has made the request smaller, in percent, or null if hardly at all. */
export function savedPercent(received: number, sent: number | null): number | null {
  const saved = sent !== null && sent < received ? 1 - sent / received : 0;
  return saved >= 0.05 ? Math.round(100 * saved) : null;
}

/**
 * Returns whether all successful requests were sent uncompressed. The page then says that the service doesn't
 * support compression.
 */
export function sentPlain(requests: Request[]): boolean {
  const fine = requests.filter((request) => request.done && !hasFailed(request));
  return fine.length > 0 && fine.every((request) => !request.encoding);
}
