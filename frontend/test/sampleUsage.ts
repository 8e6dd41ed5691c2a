import type { UsageSummary } from "../src/account/overview";
import { dateText } from "../src/format";
import type { ProxyEvent, UsageRollupDay } from "../src/native/contract";

const dayMs = 24 * 60 * 60_000;
const today = new Date().setHours(14, 3, 20, 0);
const dateBefore = (days: number) => dateText(new Date(today - days * dayMs));

/** Returns the account service's summary for the last `days` days. */
export function sampleUsage(days: number): UsageSummary {
  const costs = [214, 146, 180, 240, 0, 160, 210];
  const series = Array.from({ length: days }, (_, back) => {
    const costFen = costs[back % 7]!;
    return { date: dateBefore(back), tokens: costFen * 6_000, costFen };
  }).reverse();
  const totalCostFen = series.reduce((sum, day) => sum + day.costFen, 0);
  const totalTokens = totalCostFen * 6_000;
  const model = (model: string, share: number) => ({
    model,
    inputTokens: Math.round(totalTokens * share * 0.3),
    outputTokens: Math.round(totalTokens * share * 0.06),
    cacheCreationTokens: Math.round(totalTokens * share * 0.04),
    cacheReadTokens: Math.round(totalTokens * share * 0.6),
    tokens: Math.round(totalTokens * share),
    costFen: Math.round(totalCostFen * share),
  });
  return { totalTokens, totalCostFen, series, byModel: [model("gpt-5.5", 0.8), model("gpt-5.5-mini", 0.2)] };
}

export const sampleToday: UsageSummary = {
  ...sampleUsage(1),
  hourly: [9, 10, 11, 14, 15, 16].map((hour, index) => {
    const costFen = [20, 52, 14, 67, 43, 18][index]!;
    const used = { tokens: costFen * 6_000, costFen };
    return { hour, ...used, models: [{ model: "gpt-5.5", ...used }] };
  }),
};

/** Three days of requests to a model service that the user has added. */
export const sampleRollups: UsageRollupDay[] = [2, 1, 0].map((back) => ({
  date: dateBefore(back),
  sealed: back > 0,
  lines: [10, 15].map((hour) => ({
    upstreamId: "r1",
    upstreamLabel: "云雀",
    model: hour === 10 ? "deepseek-v4" : null,
    hour,
    requests: 12 + hour - back,
    failures: 0,
    inputTokens: 48_000 * (3 - back),
    cachedTokens: 30_000,
    outputTokens: 2_100,
  })),
}));

export function proxyEvent(values: Partial<ProxyEvent>): ProxyEvent {
  return {
    id: 1,
    kind: "end",
    atMs: today,
    method: "POST",
    path: "/v1/responses",
    bytesIn: 900,
    phase: null,
    bytesSent: null,
    encoding: null,
    images: null,
    files: null,
    assetBytes: null,
    assetBytesAfter: null,
    threadHash: null,
    requestKind: null,
    routingReason: null,
    status: null,
    assetsMs: null,
    gwMs: null,
    upMs: null,
    readyMs: null,
    ttfbMs: null,
    durMs: null,
    bytesOut: null,
    tokensOut: null,
    inputTokens: null,
    cachedTokens: null,
    uploadMs: null,
    requestId: null,
    upstreamRequestId: null,
    error: null,
    failure: null,
    upstreamId: null,
    upstreamLabel: null,
    model: null,
    reasoningEffort: null,
    ...values,
  };
}

const requests: Partial<ProxyEvent>[] = [
  { kind: "start", phase: "waiting_response", model: "gpt-5.5", reasoningEffort: "high", bytesIn: 48_200 },
  {
    status: 200,
    model: "gpt-5.5",
    reasoningEffort: "high",
    bytesIn: 2_412_000,
    bytesSent: 310_400,
    encoding: "zstd",
    images: 2,
    files: 1,
    assetBytes: 3_400_000,
    assetBytesAfter: 820_000,
    inputTokens: 84_210,
    cachedTokens: 71_900,
    tokensOut: 1_284,
    bytesOut: 18_000,
    durMs: 12_340,
    readyMs: 420,
    uploadMs: 300,
    ttfbMs: 3_900,
    gwMs: 60,
    upMs: 2_900,
  },
  { status: 402, durMs: 210, model: "gpt-5.5" },
  { path: "/v1/images/generations", status: 200, durMs: 24_800, bytesOut: 1_900_000, model: "gpt-image-2" },
  { status: 502, failure: "net_timeout", durMs: 15_020, model: "gpt-5.5", bytesIn: 36_000 },
  {
    status: 200,
    durMs: 640,
    model: "deepseek-v4",
    upstreamId: "r1",
    upstreamLabel: "云雀",
    inputTokens: 9_120,
    cachedTokens: 0,
    tokensOut: 96,
    bytesIn: 31_000,
    bytesSent: 30_800,
  },
  { method: "GET", path: "/v1/models", status: 200, durMs: 84, bytesIn: 0 },
];

/** Codex's requests, the newest first, as the proxy lists them. */
export const sampleRequests = requests.map((values, index) =>
  proxyEvent({ id: 7 - index, atMs: today - index * 47_000, ...values }),
);
