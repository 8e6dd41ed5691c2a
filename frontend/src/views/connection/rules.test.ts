import { expect, test } from "vitest";
import type { AccountOverview } from "../../account/overview";
import type { CodexProxyStatus, ProxyProbeResult, RelayStatus } from "../../native/contract";
import {
  checksOf,
  type Completion,
  completionDirect,
  completionViaProxy,
  coverageOf,
  type Facts,
} from "./rules";
import { probe } from "./samples";

test.each<[Partial<ProxyProbeResult>, Completion["kind"] | undefined]>([
  [{}, "ok"],
  [{ proxyRunning: false, status: null }, undefined],
  [{ localUnreachable: true, status: null }, "proxy_local_broken"],
  [{ status: 503, errorType: "proxy_not_ready" }, "proxy_local_broken"],
  [{ status: 502, failure: "net_tls" }, "proxy_link_down"],
  [{ gate: "usage_limit_reached" }, "quota_exhausted"],
  [{ gate: "pool_exhausted_fallback_offer" }, "pool_exhausted"],
  [{ status: 403 }, "key_invalid"],
  [{ status: 402 }, "insufficient_balance"],
  [{ status: 429 }, "quota_exhausted"],
  [{ status: 500 }, "upstream_unavailable"],
])("the proxy's answer %j means %s", (change, kind) => {
  expect(completionViaProxy({ ...probe, ...change })?.kind).toBe(kind);
});

const status = {
  baseUrl: "http://127.0.0.1:43127/v1",
  configOwner: "desktop",
  configReadable: true,
  hasApiKey: true,
  linkDrift: [],
} as unknown as RelayStatus;
const proxy = { running: true, port: 43127 } as CodexProxyStatus;
const account = (amountFen: number, active = false) =>
  ({ account: { balance: { amountFen } }, subscription: { active } }) as AccountOverview;
const fine: Facts = {
  hasKorvelKey: true,
  korvelReachable: true,
  completion: { kind: "ok", viaProxy: true },
  account: account(100),
  status,
  proxy,
};
const ended = (kind: Completion["kind"]) => ({ completion: { kind, viaProxy: true } });

/**
 * The last column has five verdicts: on Codex's configuration, the connection to Korvel's service, the API
 * key, the balance or quota, and the model's response.
 */
test.each<[string, Facts, string]>([
  ["all is well", {}, "ok ok ok ok ok"],
  [
    "nothing is known yet",
    { completion: undefined, status: undefined },
    "pending ok pending pending pending",
  ],
  ["another tool owns the configuration", { status: { ...status, configOwner: "cli" } }, "warn ok ok ok ok"],
  ["the file can't be read", { status: { ...status, configReadable: false } }, "fail ok ok ok ok"],
  ["the proxy is gone", { proxy: { ...proxy, running: false } }, "fail ok ok ok ok"],
  ["the office's proxy catches Codex", { detour: { file: ".env", line: "NO_PROXY=x" } }, "fail ok ok ok ok"],
  ["the proxy has another port", { proxy: { ...proxy, port: 1 } }, "fail ok ok ok ok"],
  [
    "somebody changed the key",
    { status: { ...status, linkDrift: ["bearerTokenMismatch"] } },
    "fail ok ok ok ok",
  ],
  ["the key is void", ended("key_invalid"), "ok ok fail ok warn"],
  [
    "nothing left to pay with",
    { ...ended("insufficient_balance"), account: account(0) },
    "ok ok ok fail warn",
  ],
  ["the plan is used up", { ...ended("quota_exhausted"), account: account(9, true) }, "ok ok ok fail warn"],
  ["a plan without balance", { account: account(0, true) }, "ok ok ok ok ok"],
  ["the account can't be read", { account: null }, "ok ok ok warn ok"],
  [
    "no way out of this computer",
    { ...ended("unreachable"), korvelReachable: false },
    "ok fail warn ok warn",
  ],
  ["the models don't answer", ended("upstream_unavailable"), "ok ok ok ok fail"],
])("%s", (_, change, verdicts) => {
  const checks = checksOf({ ...fine, ...change });
  expect(checks.map(({ verdict }) => verdict).join(" ")).toBe(verdicts);
  expect(
    checks.every(({ verdict, why }) => (verdict === "warn" || verdict === "fail") === Boolean(why)),
  ).toBe(true);
});

test("the key and the balance of the user's own service are not Korvel's", () => {
  const reasons = (kind: Completion["kind"]) =>
    checksOf({ ...fine, ...ended(kind), usesRelayService: true }).flatMap(({ why }) => why ?? []);
  expect(reasons("key_invalid")).toEqual(["check.serviceKeyInvalid", "check.completionBlocked"]);
  expect(reasons("insufficient_balance")).toEqual(["check.serviceBalanceEmpty", "check.completionBlocked"]);
  expect(reasons("quota_exhausted")).toEqual(["check.completionFailed"]);
});

test("the question's way is compared with Codex's", () => {
  expect(coverageOf(fine)).toBe("check.coverageViaProxy");
  expect(coverageOf({ ...fine, completion: completionDirect(200) })).toBe("check.coverageDirectOnly");
  expect(coverageOf({ ...fine, status: { ...status, configOwner: null } })).toBe(
    "check.coverageProxyButCodexElsewhere",
  );
});
