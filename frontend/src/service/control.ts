import { RelayOfflineError, request } from "../account/client";
import { outage } from "../account/outage";
import { failureText, report, reportFrom } from "../account/reporter";
import { routes } from "../account/routes/client";
import { syncCatalog } from "../catalog/sync";
import { codexRestart } from "../codex/restart";
import { t } from "../i18n";
import { call } from "../native";
import type { ProxyUpstreamConfig, RelayConfig, RelayStatus } from "../native/contract";
import { Problem, textOf } from "../problem";
import { deviceId } from "../session/device";
import { Cancelled, type Operation, serviceGate, type Transition } from "../session/gate";
import { tell } from "../ui/questions";
import { pause } from "../waiting";
import { nextChange, Watched } from "../watched";
import { noticeOlderSetup } from "./migration";
import * as rules from "./rules";
import { chosenUpstream, providerName } from "./source";
import { syncTeamTools } from "./teamTools";

export interface ServiceState {
  phase: "stopped" | "starting" | "active" | "stopping" | "error";
  /** Set in phase "error". */
  failure: { text: string; during: "starting" | "stopping"; offline: boolean } | null;
  /** Where the switch stands. */
  enabled: boolean;
  /** Codex's configuration as it was last seen. */
  status: RelayStatus | null;
  /** Why Codex's configuration still names the service although it is off. */
  leftover: string | null;
}

/**
 * Whether Codex waits for the service to start: there is no network yet, and Codex's configuration has led
 * to Korvel since an earlier run.
 */
export const codexWaits = ({ failure, status }: ServiceState) =>
  failure?.offline === true && status?.configOwner === "desktop";

export type Outcome = "done" | "failed" | "cancelled" | "busy";

const enabledKey = "korvel.serviceEnabled";
const shortestFailureMs = 600;
const secondLookMs = 2_000;

/** The switch as the next start of the application finds it. On, unless the user turned it off. */
export const storedEnabled = () => localStorage.getItem(enabledKey) !== "0";

export function storeEnabled(enabled: boolean) {
  if (enabled) localStorage.removeItem(enabledKey);
  else localStorage.setItem(enabledKey, "0");
  window.dispatchEvent(new CustomEvent("korvel.serviceEnabled.change", { detail: { enabled } }));
}

/**
 * Lets Codex work through Korvel: a proxy on this computer passes its requests on to the relay, and
 * Codex's configuration points at the proxy. Both are there in phase "active", and neither when the
 * service is off, whatever went wrong on the way. The exception is a start without a network: it keeps a
 * configuration that points at the proxy already.
 */
class ServiceControl {
  readonly state = new Watched<ServiceState>(stateAtFirst());
  /** What made the running service give way last. */
  readonly displacedBy = new Watched<rules.Displacement | null>(null);
  private relay: RelayConfig | null = null;
  /** As Codex's configuration has it since the last start. */
  private providerName: string | null = null;
  /** Of the proxy that was started last. */
  private generation: string | null = null;
  /** Grows with every start and stop: what was seen before then counts no more. */
  private operations = 0;
  private running: Transition | null = null;
  private looking = false;

  /** For a user who has just come in. */
  reset() {
    this.operations++;
    this.relay = null;
    this.state.set(stateAtFirst());
  }

  update(change: Partial<ServiceState>) {
    this.state.set({ ...this.state.get(), ...change });
  }

  /** Starts an enabled service, unless another program looks after Codex's configuration. */
  async startAtFirst() {
    const operation = this.operations;
    const status = await call("read_relay_status").catch(() => null);
    if (operation !== this.operations) return;
    this.update({ status });
    if (rules.outsideOwner(status)) this.update({ phase: "stopped", enabled: false });
    else if (this.state.get().enabled) await this.start();
    else if (rules.isLeftBehind(status, localStorage.getItem(rules.portKey))) await this.stop();
  }

  /** `stillWanted` is asked before each step: a start that nobody waits for any more is taken back. */
  start(stillWanted = () => true): Promise<Outcome> {
    return this.change("starting", "active", async (transition) => {
      const operation: Operation = {
        ...transition,
        write: (run) =>
          transition.write(async () => {
            if (!stillWanted()) throw new Problem(t("service.requestEnded"));
            return run();
          }),
      };
      try {
        await noticeOlderSetup();
        await this.connect(operation);
      } catch (error) {
        transition.check();
        await this.takeBack(transition, error);
        throw error;
      }
    });
  }

  /** Takes up changed settings while the service runs. Throws what failed; the service then goes on. */
  async renew(): Promise<Outcome> {
    const failures: unknown[] = [];
    const outcome = await this.change("starting", "active", (transition) =>
      this.connect(transition).catch((error) => {
        transition.check();
        failures.push(error);
      }),
    );
    if (failures.length) throw failures[0];
    return outcome;
  }

  /** What failed for want of a network gets its chance by itself. */
  async startWhenOnline() {
    const { enabled, failure } = this.state.get();
    if (!outage.get() && enabled && failure?.offline && failure.during === "starting") await this.start();
  }

  stop(): Promise<Outcome> {
    return this.change("stopping", "stopped", (transition) => this.disconnect(transition));
  }

  /** Finds out whether somebody else changed Codex's configuration, and then gives way. */
  async lookAtOwnership() {
    if (this.looking || this.isChanging()) return;
    this.looking = true;
    try {
      const operation = this.operations;
      let seen = await this.ownership();
      if (this.isActive() && (seen === "takenOver" || seen === "linkDrift")) {
        // Whoever writes the file may not have finished.
        await pause(secondLookMs);
        if (operation !== this.operations) return;
        seen = await this.ownership();
      }
      if (operation === this.operations) await this.giveWay(seen);
    } finally {
      this.looking = false;
    }
  }

  /** Repairs the way through the proxy when it was lost. */
  async lookAtHealth() {
    if (this.state.get().phase !== "active") return;
    const operation = serviceGate.capture();
    if (!rules.isHealthy(await call("codex_proxy_status"), this.generation)) await this.connect(operation);
  }

  /** What the relay wants to be asked with, also while the service is off. */
  async relayConfig(): Promise<RelayConfig> {
    return (this.relay = withActiveRoute(this.relay ?? (await readRelayConfig())));
  }

  /** Replaces this computer's key; the old one is void from then on. */
  async refreshKey() {
    await this.settled();
    const operation = serviceGate.capture();
    const body = { deviceId: await deviceId() };
    const relay = withActiveRoute(await request<RelayConfig>("POST", "/api/relay/refresh-key", { body }));
    this.relay = relay;
    if (this.state.get().phase !== "active") return;
    await operation.write(() => call("update_codex_proxy_upstream", { config: upstreamOf(relay) }));
    void this.followWorkspace();
  }

  /** The user works in another team, or for himself, from now on. */
  followWorkspace() {
    return syncTeamTools(this.isActive() ? this.relay!.apiKey : null);
  }

  /** Whether Codex works through Korvel now. */
  isActive() {
    return this.state.get().phase === "active";
  }

  isChanging() {
    const { phase } = this.state.get();
    return phase === "starting" || phase === "stopping";
  }

  /**
   * Waits for a start or stop on its way, which may have read what was changed since. Tells whether the
   * service runs then. Throws `Cancelled` when its user has left.
   */
  async settled(): Promise<boolean> {
    const stay = serviceGate.stay();
    while (this.isChanging()) {
      await nextChange(this.state);
      stay.check();
    }
    return this.isActive();
  }

  private async change(
    during: "starting" | "stopping",
    after: "active" | "stopped",
    steps: (transition: Operation) => Promise<void>,
  ): Promise<Outcome> {
    if (this.running?.isValid()) return "busy";
    const transition = (this.running = serviceGate.transition());
    this.operations++;
    this.update({ phase: during, failure: null, leftover: null });
    // A failure that comes at once would look as if nothing had been tried.
    const earliest = pause(shortestFailureMs);
    try {
      await steps(transition);
      transition.finish();
      this.update({ phase: after });
      if (after === "active") void this.followWorkspace();
      return "done";
    } catch (error) {
      if (!transition.isValid() || error instanceof Cancelled) return "cancelled";
      const offline = error instanceof RelayOfflineError;
      const text = offline ? t("provision.relayOffline") : failureText(error, `service.${during}`);
      await earliest;
      if (!transition.isValid()) return "cancelled";
      this.update({ phase: "error", failure: { text, during, offline } });
      return "failed";
    } finally {
      if (this.running === transition) this.running = null;
      transition.finish();
    }
  }

  /** Starts the proxy, or supplies the running one anew, and points Codex at it. */
  private async connect(operation: Operation) {
    const upstream = await chosenUpstream();
    const answer = await readRelayConfig().catch((error) => {
      // Whom the user has chosen may answer while Korvel's service doesn't: its last word will do.
      if (upstream && this.relay) return this.relay;
      throw error;
    });
    const relay = withActiveRoute(answer);
    const preferredPort = rules.storedPort(localStorage.getItem(rules.portKey));
    const proxy = await operation.write(() =>
      call("start_codex_proxy", { options: { preferredPort, upstream: upstreamOf(relay) } }),
    );
    const { running, port, localToken, generation } = proxy;
    if (!running || !port || !localToken) throw new Problem(t("provision.noChannel"));
    localStorage.setItem(rules.portKey, String(port));

    const config = {
      ...relay,
      baseUrl: `http://127.0.0.1:${port}/v1`,
      apiKey: localToken,
      providerName: providerName(relay),
      via: "proxy",
    };
    const status = await operation.write(() => call("apply_relay_config", { config }));
    await operation.write(() => call("set_codex_proxy_upstream_override", { config: upstream }));
    await syncCatalog(operation);
    this.relay = relay;
    this.generation = generation;
    this.update({ status });

    for (const { code, detail } of status.configChanges)
      report({ kind: "runtime", code: "codex_config_adjusted", message: code, detail });
    if (status.configChanges.some(({ code }) => code === "removed_external_model_catalog"))
      codexRestart.needed.set("settings");
    if (this.providerName !== null && this.providerName !== config.providerName)
      codexRestart.needed.set("settings");
    this.providerName = config.providerName;
    if (preferredPort !== null && port !== preferredPort) {
      codexRestart.needed.set("settings");
      void codexRestart.offer("port");
    }
    if (await call("codex_port_was_taken"))
      void tell({ title: t("service.portTaken"), text: t("service.portTakenText") });
  }

  /** Stops the proxy and gives Codex its own setup back. */
  private async disconnect(operation: Operation) {
    const { status } = this.state.get();
    await operation.write(() => call("stop_codex_proxy_cmd"));
    try {
      const providerId = this.relay?.providerId ?? status?.activeProvider;
      await operation.write(() => call("clear_relay_config", { providerId }));
      this.update({ status: null });
    } catch (error) {
      if (error instanceof Cancelled) throw error;
      reportFrom("stopService.clearRelayConfig")(error);
      this.update({ leftover: textOf(error) });
    }
  }

  /** After a start that failed half-way. What other programs have written is left alone. */
  private async takeBack(operation: Operation, failure: unknown) {
    try {
      const status = await call("read_relay_status");
      this.update({ status });
      // Without a network, keep what is there: Codex waits, as it does while Korvel is closed.
      if (failure instanceof RelayOfflineError && status.configOwner === "desktop") return;
      if (status.configOwner === "desktop") await this.disconnect(operation);
      else await operation.write(() => call("stop_codex_proxy_cmd"));
    } catch (error) {
      reportFrom("service.takeBack")(error);
    }
  }

  private async ownership() {
    const [status, proxy] = await Promise.all([call("read_relay_status"), call("codex_proxy_status")]);
    if (!this.isChanging()) this.update({ status });
    return rules.ownershipOf(status, proxy);
  }

  private async giveWay(seen: rules.Ownership) {
    if (!this.isActive()) {
      if (seen === "externalTookOver")
        this.update({ phase: "stopped", enabled: false, failure: null, leftover: null });
      if (seen === "externalCleared") this.update({ leftover: null });
      return;
    }
    if (seen === "ours" || seen === "unknown") return;

    // Codex's configuration stays as the others want it.
    const transition = serviceGate.transition();
    this.operations++;
    try {
      await transition.write(() => call("stop_codex_proxy_cmd"));
    } finally {
      transition.finish();
    }
    if (seen !== "externalTookOver") storeEnabled(false);
    this.update({ phase: "stopped", enabled: false });
    this.displacedBy.set(seen);
  }
}

const stateAtFirst = (): ServiceState => ({
  phase: storedEnabled() ? "starting" : "stopped",
  failure: null,
  enabled: storedEnabled(),
  status: null,
  leftover: null,
});

const readRelayConfig = async () =>
  request<RelayConfig>("GET", `/api/relay/config?deviceId=${encodeURIComponent(await deviceId())}`);

const upstreamOf = ({ baseUrl, apiKey }: RelayConfig): ProxyUpstreamConfig => ({
  baseUrl,
  apiKey,
  modelOverride: null,
  relayId: null,
  label: null,
});

/** The relay answers on every route: the one in use is the best for it too. */
function withActiveRoute(relay: RelayConfig): RelayConfig {
  const origin = routes.view.get().state?.origin;
  return origin ? { ...relay, baseUrl: `${origin}/v1` } : relay;
}

export const korvelService = new ServiceControl();
