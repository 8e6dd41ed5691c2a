import { useCallback, useEffect, useRef, useState } from "react";
import { overviewQuery } from "../../account/overview";
import { failureText, report } from "../../account/reporter";
import { routes } from "../../account/routes/client";
import { clientHeaders, RouteFailure, send } from "../../account/transport";
import { t } from "../../i18n";
import { call } from "../../native";
import type { CodexDoctorSummary } from "../../native/contract";
import { chosenRelayService, relayMode } from "../../relays/choice";
import { queries } from "../../queries";
import { korvelService } from "../../service/control";
import { workspaceId } from "../../session/session";
import { useWatched } from "../../watched";
import { type Completion, completionDirect, completionViaProxy, type Facts } from "./rules";
import { pause } from "../../waiting";

export interface Run {
  atMs: number;
  busy: boolean;
  facts: Facts;
  /** The report of `codex doctor`. */
  doctor: CodexDoctorSummary | null;
  /** Why Korvel couldn't get a new API key. Null unless that has failed. */
  failure: string | null;
}

const shortestRunMs = 600;
const usualModel = "gpt-6-astra";

const orNull = <Value>(part: Promise<Value>) => part.catch(() => null);
const revision = () => routes.view.get().state?.revision;

/** Checks the whole way of a request, from Codex's configuration to the model's response. */
export function useSelfCheck() {
  const [run, setRun] = useState<Run>({ atMs: 0, busy: true, facts: {}, doctor: null, failure: null });
  const latest = useRef(0);

  const start = useCallback(async ({ afterNewKey = false } = {}) => {
    const number = ++latest.current;
    const change = (next: (run: Run) => Run) => {
      if (number === latest.current) setRun(next);
    };
    const usesRelayService = chosenRelayService() !== null && relayMode() === "exclusive";
    change(({ doctor }) => ({
      atMs: Date.now(),
      busy: true,
      doctor,
      failure: null,
      facts: { usesRelayService },
    }));
    const note = (facts: Facts) => change((now) => ({ ...now, facts: { ...now.facts, ...facts } }));

    if (!afterNewKey)
      void orNull(call("codex_doctor_summary")).then((doctor) => change((now) => ({ ...now, doctor })));
    await Promise.all([
      pause(shortestRunMs),
      routes.probe().then((korvelReachable) => note({ korvelReachable })),
      complete().then((completion) => note({ completion })),
      orNull(korvelService.serviceConfig()).then((config) =>
        note({ hasKorvelKey: config && Boolean(config.apiKey) }),
      ),
      orNull(queries.fetchQuery({ ...overviewQuery(workspaceId.get()), staleTime: 0 })).then((account) =>
        note({ account }),
      ),
      orNull(call("read_relay_status")).then((status) => note({ status })),
      orNull(call("codex_proxy_status")).then((proxy) => note({ proxy })),
      orNull(call("network_proxy_preference")).then((preference) =>
        note({ appProxy: preference?.mode ?? null }),
      ),
      orNull(call("system_proxy_info")).then((systemProxy) => note({ systemProxy })),
      orNull(call("environment_names_proxy")).then((environmentProxy) => note({ environmentProxy })),
      orNull(call("codex_detour")).then((detour) => note({ detour })),
    ]);
    change((now) => ({ ...now, busy: false }));
  }, []);

  const refreshKey = async () => {
    latest.current++;
    setRun((now) => ({ ...now, busy: true, failure: null }));
    try {
      await korvelService.refreshKey();
      await start({ afterNewKey: true });
    } catch (error) {
      setRun((now) => ({ ...now, busy: false, failure: failureText(error, "refreshKey") }));
    }
  };

  const { phase } = useWatched(korvelService.state);
  const switching = phase === "starting" || phase === "stopping";
  useEffect(() => {
    // Don't check while Korvel's service starts or stops, because the results would soon be out of date.
    if (!switching) void start();
    return () => void latest.current++;
  }, [start, switching]);

  // If the network route changes during a check, start again: the results are from the old route.
  const busy = useRef(run.busy);
  busy.current = run.busy;
  useEffect(() => {
    let known = revision();
    return routes.view.watch(() => {
      const changed = known !== revision();
      known = revision();
      if (changed && busy.current) void start();
    });
  }, [start]);

  return { run, start, refreshKey };
}

/** Sends a short test request to a model. If possible, it goes through the proxy, as Codex's requests do. */
async function complete(): Promise<Completion> {
  const config = await orNull(korvelService.serviceConfig());
  const probe = await orNull(call("probe_relay_via_proxy", { model: config?.model ?? "" }));
  // If Korvel's service hasn't answered since Korvel's start, the proxy doesn't know that service yet.
  if (!config && probe?.errorType === "proxy_not_ready") return { kind: "unreachable", viaProxy: true };
  const viaProxy = probe && completionViaProxy(probe);
  if (viaProxy) {
    const { kind, failure } = viaProxy;
    if (kind !== "ok")
      report({
        kind: "network",
        message: t("check.proxyFailed", { kind: failure ? `${kind}/${failure}` : kind }),
      });
    return viaProxy;
  }
  if (!config) return completionDirect(null);
  try {
    const { status, ok, headers, body } = await send({
      url: `${routes.origin()}/v1/responses`,
      method: "POST",
      headers: {
        "content-type": "application/json",
        ...clientHeaders(),
        authorization: `Bearer ${config.apiKey}`,
      },
      body: JSON.stringify({
        model: config.model || usualModel,
        input: "ping",
        stream: false,
        max_output_tokens: 16,
      }),
      timeoutMs: 60_000,
    });
    const completion = completionDirect(
      status,
      headers["x-korvel-gate"],
      ok ? undefined : body.slice(0, 600),
    );
    if (completion.kind === "upstream_unavailable")
      report({ kind: "network", message: t("check.requestFailed", { status }), status });
    return completion;
  } catch (error) {
    if (error instanceof RouteFailure) return completionDirect(null);
    throw error;
  }
}
