import { expect, test } from "vitest";
import { proxyEvent } from "../../../test/sampleUsage";
import type { CustomRelayServiceSummary, ProxyFailure, UsageRollupLine } from "../../native/contract";
import { labelled } from "../../ui/BarChart";
import { calendarOf, datesIn, pick, type Picked, spanOf, spanPicked } from "./dates";
import { relaySources, relayUsage } from "./relays";
import {
  cachedPercent,
  failureOf,
  hasFailed,
  mostShown,
  type Request,
  savedPercent,
  sentPlain,
  stagesOf,
  withEvent,
} from "./requests";

test("ranges end today, also across months and leap days", () => {
  expect(spanOf("today", "2024-03-01")).toEqual({ from: "2024-03-01", to: "2024-03-01" });
  expect(datesIn(spanOf("7d", "2024-03-01"))).toEqual([
    ...["2024-02-24", "2024-02-25", "2024-02-26", "2024-02-27", "2024-02-28", "2024-02-29", "2024-03-01"],
  ]);
  const weeks = calendarOf("2024-03");
  expect([weeks.length, weeks[0], weeks.at(-1)]).toEqual([42, "2024-02-25", "2024-04-06"]);
});

test.each<[string, string, ("from" | "to" | null)[]]>([
  ["2026-07-03 2026-07-09", "2026-07-03~2026-07-09", [null]],
  ["2026-07-09 2026-07-03", "2026-07-03~", ["to"]],
  ["2026-07-05 2026-07-05", "2026-07-05~2026-07-05", [null]],
])("clicks on %s pick %s", (clicks, expected, [picking]) => {
  const start: Picked = { from: "", to: "", picking: "from" };
  const picked = clicks.split(" ").reduce(pick, start);
  expect(`${picked.from}~${picked.to}`).toBe(expected);
  expect(picked.picking).toBe(picking);
});

test("a new start keeps an end that is not before it; an end alone is no span", () => {
  const span: Picked = { from: "2026-07-03", to: "2026-07-09", picking: "from" };
  expect(pick(span, "2026-07-08")).toEqual({ from: "2026-07-08", to: "2026-07-09", picking: null });
  expect(pick(span, "2026-07-10")).toEqual({ from: "2026-07-10", to: "", picking: "to" });
  const end = pick({ from: "", to: "", picking: "to" }, "2026-07-09");
  expect(end).toEqual({ from: "", to: "2026-07-09", picking: "from" });
  expect(spanPicked(end)).toBeNull();
  expect(spanPicked({ from: "2026-07-09", to: "2026-07-01", picking: null })).toBeNull();
});

test("few bars are all labelled, of many some and the last", () => {
  expect(labelled(16)).toHaveLength(16);
  expect(labelled(30).map((index) => index + 1)).toEqual([1, 5, 9, 13, 17, 21, 25, 29, 30]);
});

const line = (values: Partial<UsageRollupLine>): UsageRollupLine => ({
  upstreamId: "r1",
  upstreamLabel: "旧名",
  model: "m",
  hour: 9,
  requests: 1,
  failures: 0,
  inputTokens: 100,
  cachedTokens: 40,
  outputTokens: 10,
  ...values,
});
const rollup = (date: string, ...lines: UsageRollupLine[]) => ({ date, sealed: true, lines });

test("relay services can be looked at while the user has them or they have usage", () => {
  const service = (id: string, name: string, baseUrl: string) =>
    ({ id, name, baseUrl }) as CustomRelayServiceSummary;
  const services = [
    service("a", " 云雀 ", ""),
    service("b", "", "https://api.example.com/v1"),
    service("c", "", "?"),
  ];
  const days = [
    rollup("2026-06-01", line({ upstreamId: "old" }), line({ upstreamId: "older", upstreamLabel: null })),
    rollup("2026-07-01", line({ upstreamId: null }), line({ upstreamId: "a" })),
    rollup("2026-07-02", line({ upstreamId: "r1" }), line({ upstreamId: "r1", upstreamLabel: "新名" })),
  ];
  const names = (chosen: string) =>
    relaySources(services, days, { from: "2026-07-01", to: "2026-07-02" }, chosen).map(({ name }) => name);
  expect(names("korvel")).toEqual(["云雀", "api.example.com", "?", "新名"]);
  expect(names("old")).toContain("旧名");
  expect(names("older")).toContain(null);
  expect(names("never")).toHaveLength(4);
});

test("a relay service's lines add up by day, by model, and by hour on a single day", () => {
  const days = [
    rollup("2026-07-01", line({ model: null, requests: 3 }), line({ upstreamId: "other" })),
    rollup(
      "2026-07-03",
      line({ outputTokens: 900, hour: 23 }),
      line({ model: "n", requests: 2, hour: null }),
    ),
  ];
  const all = relayUsage(days, "r1", { from: "2026-07-01", to: "2026-07-03" });
  expect(all).toMatchObject({
    requests: 6,
    inputTokens: 300,
    cachedTokens: 120,
    outputTokens: 920,
    hours: null,
  });
  expect(all.days.map((day) => day.tokens)).toEqual([110, 0, 1110]);
  expect(all.models.map((row) => row.model)).toEqual(["m", null, "n"]);

  const hoursOn = (date: string) => relayUsage(days, "r1", { from: date, to: date }).hours;
  expect(hoursOn("2026-07-03")!.map((hour) => hour.tokens)).toEqual([...Array(23).fill(0), 1000]);
  expect(hoursOn("2026-07-02")).toBeNull();
});

const list = (...events: Parameters<typeof proxyEvent>[0][]) =>
  events.map(proxyEvent).reduce(withEvent, [] as Request[]);

test("a request is one row from its start to its end", () => {
  const rows = list(
    { kind: "start", atMs: 1, model: "m", phase: "preparing" },
    { kind: "phase", id: 9, phase: "receiving" },
    { kind: "progress", atMs: 2, method: "", path: "", phase: "writing", tokensOut: 5 },
    { kind: "start", atMs: 1, model: "m", phase: "preparing" },
  );
  expect(rows).toHaveLength(1);
  expect(rows[0]).toMatchObject({ phase: "writing", tokensOut: 5, path: "/v1/responses", done: false });
  const ended = withEvent(rows, proxyEvent({ atMs: 3, status: 200, durMs: 2 }));
  expect(ended).toHaveLength(1);
  expect(ended[0]).toMatchObject({ startedAtMs: 1, model: "m", tokensOut: null, status: 200, done: true });
});

test("an end without a start adds a row, told twice only one; the oldest rows leave", () => {
  expect(list({ status: 400 }, { status: 400 })).toHaveLength(1);
  const rows = list(...Array.from({ length: 20 }, (_, id) => ({ id })));
  expect([rows.length, rows[0]!.id]).toEqual([mostShown, 19]);
});

test("after the proxy has started anew, its first request is a new row", () => {
  const rows = list(
    { kind: "start", atMs: 1 },
    { atMs: 2, status: 200 },
    { kind: "start", atMs: 9 },
    { atMs: 10, status: 500 },
  );
  expect(rows.map((row) => [row.startedAtMs, row.status])).toEqual([
    [9, 500],
    [1, 200],
  ]);
});

test.each([
  ["net_tls", 502, "net_tls", "connection"],
  ["stream_interrupted", 200, "stream_interrupted", null],
  [null, 403, "auth", null],
  [null, 402, "balance", "billing"],
  [null, 429, "rate_limited", null],
  [null, 529, "server", null],
  ["something_new", 404, "rejected", null],
  ["something_new", null, "unknown", null],
])("failure %s with status %s is %s", (name, status, code, remedy) => {
  const failure = name as ProxyFailure | null;
  expect(failureOf({ failure, status, upstreamId: null })).toEqual({ code, remedy });
  expect(hasFailed(list({ failure, status })[0]!)).toBe(true);
});

test.each([
  [402, "service_balance"],
  [401, "service_auth"],
])("Korvel has no remedy for a %s of the user's own service", (status, code) => {
  expect(failureOf({ failure: null, status, upstreamId: "r1" })).toEqual({ code, remedy: null });
});

const measured = { durMs: 5000, readyMs: 300, assetsMs: 200, uploadMs: 100, ttfbMs: 2000 };
test.each([
  [
    { gwMs: 100, upMs: 1000 },
    { prepare: 400, network: 500, gateway: 100, upstream: 1000, receive: 3000 },
  ],
  [
    { gwMs: 100, upMs: 1600 },
    { prepare: 400, wait: 1600, receive: 3000 },
  ],
  [{}, { prepare: 400, wait: 1600, receive: 3000 }],
  [{ uploadMs: 1800 }, null],
  [{ durMs: 999, ttfbMs: 500 }, null],
  [{ ttfbMs: null }, null],
])("the time of a request with %o", (values, expected) => {
  const stages = stagesOf(list({ ...measured, ...values })[0]!);
  expect(stages && Object.fromEntries(stages.map(({ name, ms }) => [name, ms]))).toEqual(expected);
});

test.each([
  [51, 50, 98],
  [1000, 1, 1],
  [1000, 999, 99],
  [1000, 1000, 100],
  [1000, 1200, 100],
  [1000, 0, 0],
])("of %i tokens %i cached are %i %%", (input, cached, percent) => {
  expect(cachedPercent(input, cached)).toBe(percent);
});

test("small savings are not worth a word", () => {
  expect([2000, 1945, 1024, 3000, null].map((sent) => savedPercent(2048, sent))).toEqual([
    null,
    5,
    50,
    null,
    null,
  ]);
});

test("plain sending shows only in requests that went well", () => {
  expect(sentPlain(list({ id: 1, status: 500 }, { id: 2, kind: "start" }))).toBe(false);
  expect(sentPlain(list({ id: 1, status: 200 }))).toBe(true);
  expect(sentPlain(list({ id: 1, status: 200 }, { id: 2, status: 200, encoding: "zstd" }))).toBe(false);
});
