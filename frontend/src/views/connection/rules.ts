import type { AccountOverview } from "../../account/overview";
import { type Text, t } from "../../i18n";
import type {
  CodexDetour,
  CodexProxyStatus,
  Mode,
  ProxyProbeResult,
  RelayStatus,
  SystemProxyInfo,
} from "../../native/contract";
import { localPort, outsideOwner } from "../../service/rules";

export type Verdict = "ok" | "fail" | "warn" | "pending";

/** How a test request to the model has ended. */
export interface Completion {
  kind:
    | "ok"
    | "unreachable"
    | "proxy_local_broken"
    | "proxy_link_down"
    | "key_invalid"
    | "insufficient_balance"
    | "quota_exhausted"
    | "pool_exhausted"
    | "upstream_unavailable";
  /** The test request went through the proxy, as Codex's requests do. */
  viaProxy: boolean;
  failure?: string | null;
  rawError?: string | null;
}

function kindOfAnswer(status: number | null, gate: string | null | undefined): Completion["kind"] {
  if (status === null) return "unreachable";
  if (status >= 200 && status < 300) {
    if (gate === "usage_limit_reached") return "quota_exhausted";
    return gate === "pool_exhausted_fallback_offer" ? "pool_exhausted" : "ok";
  }
  const kinds: Record<number, Completion["kind"]> = {
    401: "key_invalid",
    403: "key_invalid",
    402: "insufficient_balance",
    429: "quota_exhausted",
  };
  return kinds[status] ?? "upstream_unavailable";
}

/** Returns the result of a test request through the proxy, or null if the proxy isn't running. */
export function completionViaProxy(probe: ProxyProbeResult): Completion | null {
  if (!probe.proxyRunning) return null;
  const { failure, rawError } = probe;
  const broken =
    probe.localUnreachable || ["invalid_local_token", "proxy_not_ready"].includes(probe.errorType ?? "");
  const kind = broken
    ? "proxy_local_broken"
    : failure?.startsWith("net_")
      ? "proxy_link_down"
      : kindOfAnswer(probe.status, probe.gate);
  return { kind, viaProxy: true, failure, rawError };
}

/** Returns the result of a test request without the proxy. `status` is null if there was no response. */
export const completionDirect = (status: number | null, gate?: string, rawError?: string): Completion => ({
  kind: kindOfAnswer(status, gate),
  viaProxy: false,
  rawError,
});

/** What the self-check has found so far. Undefined means not known yet, null means unreadable. */
export interface Facts {
  /**
   * Whether Codex's requests go to another provider instead of Korvel. If so, a rejected key or an empty
   * balance is a problem with that provider.
   */
  usesRelayService?: boolean;
  hasKorvelKey?: boolean | null;
  status?: RelayStatus | null;
  proxy?: CodexProxyStatus | null;
  korvelReachable?: boolean;
  completion?: Completion;
  account?: AccountOverview | null;
  appProxy?: Mode | null;
  systemProxy?: SystemProxyInfo | null;
  /** The environment variables name a proxy, which takes precedence over the system's. */
  environmentProxy?: boolean | null;
  /**
   * Set if environment variables make Codex send its requests to another proxy instead of Korvel's. Says how
   * the user can correct that.
   */
  detour?: CodexDetour | null;
}

export interface Check {
  name: Text;
  verdict: Verdict;
  /** The reason for a verdict other than "ok". */
  why?: Text;
}

export function checksOf(facts: Facts): Check[] {
  const { korvelReachable, completion } = facts;
  const subscribed = facts.account?.subscription?.active ?? false;
  const before: Check[] = [
    { name: "check.configWritten", ...configCheck(facts) },
    {
      name: "check.relayReachable",
      ...(korvelReachable === undefined
        ? { verdict: "pending" }
        : korvelReachable
          ? { verdict: "ok" }
          : { verdict: "fail", why: "check.relayUnreachable" }),
    },
    { name: "check.keyValid", ...keyCheck(facts) },
    { name: subscribed ? "check.quotaAvailable" : "check.balanceEnough", ...balanceCheck(facts) },
  ];
  const blocked = before.some((check) => check.verdict === "fail");
  return [...before, { name: "check.completionWorks", ...completionCheck(completion, blocked) }];
}

type Outcome = Omit<Check, "name">;

function configCheck({ hasKorvelKey, status, proxy, detour }: Facts): Outcome {
  if (hasKorvelKey === undefined || status === undefined || proxy === undefined)
    return { verdict: "pending" };
  if (hasKorvelKey === false) return { verdict: "fail", why: "check.configMissing" };
  if (status === null) return { verdict: "warn", why: "check.configUnknown" };
  if (!status.configReadable) return { verdict: "fail", why: "check.configUnreadable" };
  if (outsideOwner(status)) return { verdict: "warn", why: "check.configOwnedByCli" };
  if (!status.configOwner) return { verdict: "fail", why: "check.configNotOurs" };
  if (!status.hasApiKey) return { verdict: "fail", why: "check.configMissing" };
  if (status.linkDrift.length > 0) return { verdict: "fail", why: "check.configLinkDrift" };
  const port = localPort(status.baseUrl);
  if (port !== null && !proxy?.running) return { verdict: "fail", why: "check.configProxyGone" };
  if (port !== null && port !== proxy?.port) return { verdict: "fail", why: "check.configPortDrift" };
  if (port !== null && detour) return { verdict: "fail", why: "check.configDetour" };
  return { verdict: "ok" };
}

const askedRelayService = ({ usesRelayService, completion }: Facts) =>
  usesRelayService && completion?.viaProxy;

function keyCheck(facts: Facts): Outcome {
  const { completion } = facts;
  if (!completion) return { verdict: "pending" };
  if (completion.kind === "key_invalid")
    return {
      verdict: "fail",
      why: askedRelayService(facts) ? "check.serviceKeyInvalid" : "check.keyInvalid",
    };
  return ["unreachable", "proxy_link_down", "proxy_local_broken"].includes(completion.kind)
    ? { verdict: "warn", why: "check.keyUnknown" }
    : { verdict: "ok" };
}

function balanceCheck(facts: Facts): Outcome {
  const { completion, account } = facts;
  if (!completion || account === undefined) return { verdict: "pending" };
  const spent = completion.kind === "insufficient_balance";
  if (askedRelayService(facts))
    return spent ? { verdict: "fail", why: "check.serviceBalanceEmpty" } : { verdict: "ok" };
  if (spent) return { verdict: "fail", why: "check.balanceEmpty" };
  const subscribed = account?.subscription?.active ?? false;
  if (subscribed)
    return completion.kind === "quota_exhausted"
      ? { verdict: "fail", why: "check.quotaEmpty" }
      : { verdict: "ok" };
  if (!account) return { verdict: "warn", why: "check.balanceUnknown" };
  return account.account.balance.amountFen > 0
    ? { verdict: "ok" }
    : { verdict: "fail", why: "check.balanceEmpty" };
}

function completionCheck(completion: Completion | undefined, blocked: boolean): Outcome {
  switch (completion?.kind) {
    case undefined:
      return { verdict: "pending" };
    case "ok":
      return { verdict: "ok" };
    case "pool_exhausted":
      return { verdict: "fail", why: "check.poolExhausted" };
    case "proxy_local_broken":
      return { verdict: "fail", why: "check.localProxyBroken" };
    case "upstream_unavailable":
    case "proxy_link_down":
      return { verdict: "fail", why: "check.completionFailed" };
    default:
      if (blocked) return { verdict: "warn", why: "check.completionBlocked" };
      return {
        verdict: "warn",
        why: completion?.kind === "unreachable" ? "check.completionUnreachable" : "check.completionFailed",
      };
  }
}

/** Returns the text that says whether Codex's own requests go the same way as the test request. */
export function coverageOf({ completion, status, proxy }: Facts): Text | null {
  if (!completion) return null;
  if (!completion.viaProxy) return "check.coverageDirectOnly";
  return status?.configOwner === "desktop" && localPort(status.baseUrl) === proxy?.port
    ? "check.coverageViaProxy"
    : "check.coverageProxyButCodexElsewhere";
}

export function networkLine({ appProxy, systemProxy, environmentProxy }: Facts): string {
  const app = appProxy === "system" ? "check.appProxy.system" : "check.appProxy.direct";
  const system = environmentProxy
    ? "check.systemProxy.environment"
    : !systemProxy?.probed
      ? "check.systemProxy.unknown"
      : systemProxy.ours
        ? "check.systemProxy.ours"
        : systemProxy.pac
          ? "check.systemProxy.pac"
          : systemProxy.fixed
            ? "check.systemProxy.fixed"
            : "check.systemProxy.none";
  return `${t(app)} · ${t(system)}`;
}

/**
 * Returns whether Codex may connect differently than Korvel, because the system uses a proxy script (PAC),
 * which Codex ignores.
 */
export const pacDiverges = ({ appProxy, systemProxy, environmentProxy }: Facts) =>
  appProxy === "system" && Boolean(systemProxy?.pac) && !environmentProxy;
