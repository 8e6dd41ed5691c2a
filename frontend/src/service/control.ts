import { ApiError, RelayOfflineError, request } from "../account/client";
import { outage } from "../account/outage";
import { failureText, report, reportFrom } from "../account/reporter";
import { routes } from "../account/routes/client";
import { storedModels } from "../catalog/defaultModels";
import { modelRoutes, syncCatalog } from "../catalog/sync";
import { codexRestart } from "../codex/restart";
import { t } from "../i18n";
import { call } from "../native";
import type { ProxyUpstreamConfig, RelayConfig, RelayStatus } from "../native/contract";
import { Problem, textOf } from "../problem";
import { chosenRelayService } from "../relays/choice";
import { deviceId } from "../session/device";
import { Cancelled, serviceGate, type Transition, type WritePermit } from "../session/gate";
import { tell } from "../ui/questions";
import { pause } from "../waiting";
import { nextChange, Watched } from "../watched";
import { noticeOlderSetup } from "./migration";
import * as rules from "./rules";
import { chosenUpstream, providerName, usesRelayServices } from "./source";
import { syncTeamTools } from "./teamTools";

export interface ServiceState {
  phase: "stopped" | "starting" | "active" | "stopping" | "error";
  /** Set in phase "error". */
  failure: {
    text: string;
    during: "starting" | "stopping";
    offline: boolean;
    /** Whether the cause will probably end by itself, so that Korvel tries again. */
    passes: boolean;
  } | null;
  /** The position of the service's switch in the page. */
  enabled: boolean;
  /** What Codex's configuration contained when it was last read. */
  status: RelayStatus | null;
  /** Why Codex's configuration couldn't be restored when the service was switched off, or null. */
  restoreFailure: string | null;
}

/**
 * Returns whether Codex's requests wait for the service: Codex is already configured to use Korvel, but
 * Korvel's server can't be reached or doesn't work at the moment.
 */
export const codexWaits = ({ failure, status }: ServiceState) =>
  failure?.passes === true && status?.configOwner === "desktop";

/** Returns whether Codex depends on the service: the service is on, or Codex waits for it. */
export const codexNeedsService = (state: ServiceState) => state.phase === "active" || codexWaits(state);

export type Outcome = "done" | "failed" | "cancelled" | "busy";

const enabledKey = "korvel.serviceEnabled";
const shortestFailureMs = 600;
const secondLookMs = 2_000;

/** Returns whether the service is to start with the application: yes, unless it was switched off. */
export const storedEnabled = () => localStorage.getItem(enabledKey) !== "0";

export function storeEnabled(enabled: boolean) {
  if (enabled) localStorage.removeItem(enabledKey);
  else localStorage.setItem(enabledKey, "0");
  window.dispatchEvent(new CustomEvent("korvel.serviceEnabled.change", { detail: { enabled } }));
}

/**
 * Switches the service on and off. While it is on, Codex's configuration leads to a proxy on this computer. A
 * start that fails halfway is undone. The exception: if the cause passes by itself, such as a missing network,
 * a configuration that already leads to the proxy is kept.
 */
class ServiceControl {
  readonly state = new Watched<ServiceState>(stateAtFirst());
  /** Why the service last switched itself off while it was running, or null. */
  readonly displacedBy = new Watched<rules.Displacement | null>(null);
  private lastServiceConfig: RelayConfig | null = null;
  /** The name of Korvel's provider, as last written to Codex's configuration. */
  private providerName: string | null = null;
  /** Identifies the proxy that was started last. */
  private generation: string | null = null;
  /** Increases with every start and stop, so that a slow check notices that its result is outdated. */
  private revision = 0;
  private running: Transition | null = null;
  /** Whether the latest start has failed and is being undone. Then nothing may start the proxy again. */
  private startFailed = false;
  private looking = false;

  /** Forgets the previous user's state. Called when a user has signed in. */
  reset() {
    this.revision++;
    this.lastServiceConfig = null;
    this.state.set(stateAtFirst());
  }

  update(change: Partial<ServiceState>) {
    this.state.set({ ...this.state.get(), ...change });
  }

  /** Starts the service if it is enabled, unless another program has set up Codex's current provider. */
  async startAtFirst() {
    const revision = this.revision;
    const status = await call("read_relay_status").catch(() => null);
    if (revision !== this.revision) return;
    this.update({ status });
    if (rules.outsideOwner(status)) this.update({ phase: "stopped", enabled: false });
    else if (this.state.get().enabled) await this.start();
    else if (rules.isLeftBehind(status, localStorage.getItem(rules.portKey))) await this.stop();
  }

  /**
   * Switches the service on. Calls `stillWanted` before each step. If it returns false, the start fails and
   * is undone.
   */
  start(stillWanted = () => true): Promise<Outcome> {
    return this.change("starting", "active", async (transition) => {
      const permit: WritePermit = {
        ...transition,
        write: (run) =>
          transition.write(async () => {
            if (!stillWanted()) throw new Problem(t("service.requestEnded"));
            return run();
          }),
      };
      try {
        await noticeOlderSetup();
        await this.connect(permit);
      } catch (error) {
        transition.check();
        await this.undoStart(transition, error);
        throw error;
      }
    });
  }

  /**
   * Applies changed settings to the running service. Throws if that fails; the service then keeps running.
   */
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

  /** Repeats the last start if it has failed for a reason that may have passed by now. */
  async repeatFailedStart() {
    const { enabled, failure } = this.state.get();
    if (!outage.get() && enabled && failure?.passes && failure.during === "starting") await this.start();
  }

  stop(): Promise<Outcome> {
    return this.change("stopping", "stopped", (transition) => this.disconnect(transition));
  }

  /** Switches the service off if another program has taken over Codex's configuration. */
  async lookAtOwnership() {
    if (this.looking || this.isChanging()) return;
    this.looking = true;
    try {
      const revision = this.revision;
      const waited = codexWaits(this.state.get());
      let seen = await this.ownership();
      if (this.isActive() && (seen === "otherKorvel" || seen === "linkDrift")) {
        // The other program may still be writing Codex's configuration, so look again after a pause.
        await pause(secondLookMs);
        if (revision !== this.revision) return;
        seen = await this.ownership();
      }
      if (revision === this.revision) await this.giveWay(seen, waited);
    } finally {
      this.looking = false;
    }
  }

  /**
   * Sets up the proxy and Codex's configuration again if the proxy no longer works, or if it lacks Korvel's
   * service, which couldn't be reached when the proxy started.
   */
  async lookAtHealth() {
    if (this.state.get().phase !== "active") return;
    const permit = serviceGate.capture();
    const proxy = await call("codex_proxy_status");
    if (rules.isHealthy(proxy, this.generation)) return;
    const lacksKorvel = proxy.running && proxy.generation === this.generation;
    try {
      if (lacksKorvel) await this.serviceConfig();
    } catch (error) {
      // Start the service again: that fails, shows the reason and restores Codex's own settings.
      if (waitsInVain(error) && permit.isValid()) await this.start();
      return;
    }
    await this.connect(permit);
    void this.followWorkspace();
  }

  /**
   * Makes a start that is under way use the relay services that the user has chosen now, instead of those that
   * were chosen when it began. If Korvel's service is slow, the start can take long.
   */
  async takeUpChoice() {
    if (this.state.get().phase === "starting" && !this.startFailed)
      await this.updateProxy(serviceGate.captureForSession(), null);
  }

  /** Returns the address and API key of Korvel's service. Also works while Codex doesn't use the service. */
  async serviceConfig(): Promise<RelayConfig> {
    return (this.lastServiceConfig = withActiveRoute(this.lastServiceConfig ?? (await readServiceConfig())));
  }

  /** Gets a new API key for this computer from Korvel's service. The old API key becomes invalid. */
  async refreshKey() {
    await this.settled();
    const permit = serviceGate.capture();
    const body = { deviceId: await deviceId() };
    const serviceConfig = withActiveRoute(
      await request<RelayConfig>("POST", "/api/relay/refresh-key", { body }),
    );
    this.lastServiceConfig = serviceConfig;
    if (this.state.get().phase !== "active") return;
    await permit.write(() => call("update_codex_proxy_upstream", { config: upstreamOf(serviceConfig) }));
    void this.followWorkspace();
  }

  /**
   * Installs or removes the tools that let Codex query the knowledge of the user's team. Call this after the
   * user has selected another workspace.
   */
  followWorkspace() {
    return syncTeamTools((this.isActive() && this.lastServiceConfig?.apiKey) || null);
  }

  /** Returns whether Codex works through Korvel now. */
  isActive() {
    return this.state.get().phase === "active";
  }

  isChanging() {
    const { phase } = this.state.get();
    return phase === "starting" || phase === "stopping";
  }

  /**
   * Waits until the service is no longer starting or stopping. Call this before applying changed settings,
   * because a start that is under way may have read the old ones. Returns whether the service is on
   * afterwards. Throws `Cancelled` if the user signs out.
   */
  async settled(): Promise<boolean> {
    const permit = serviceGate.captureForSession();
    while (this.isChanging()) {
      await nextChange(this.state);
      permit.check();
    }
    return this.isActive();
  }

  private async change(
    during: "starting" | "stopping",
    after: "active" | "stopped",
    steps: (transition: WritePermit) => Promise<void>,
  ): Promise<Outcome> {
    if (this.running?.isValid()) return "busy";
    const transition = (this.running = serviceGate.transition());
    this.revision++;
    this.update({ phase: during, failure: null, restoreFailure: null });
    // Don't report a failure at once: it would look as if nothing had been tried.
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
      this.update({ phase: "error", failure: { text, during, offline, passes: passesByItself(error) } });
      return "failed";
    } finally {
      if (this.running === transition) this.running = null;
      transition.finish();
    }
  }

  /**
   * Makes the proxy use the relay services that the user has chosen now, and also Korvel's service, if `upstream`
   * isn't null. Starts the proxy as soon as there is a service that can answer Codex.
   */
  private updateProxy(permit: WritePermit, upstream: ProxyUpstreamConfig | null) {
    return permit.write(async () => {
      const preferredPort = rules.storedPort(localStorage.getItem(rules.portKey));
      const upstreamOverride = await chosenUpstream();
      const catalogRoutes = await modelRoutes();
      const proxy = await call("codex_proxy_status");
      if (proxy.running) {
        await call("set_codex_proxy_upstream_override", { config: upstreamOverride });
        // If there are none any more, `syncCatalog` removes the old ones after it has updated Codex's menu.
        if (catalogRoutes.length) await call("set_codex_catalog_routes", { routes: catalogRoutes });
      } else if (!upstream && !usesRelayServices()) return proxy;
      const options = { preferredPort, upstream, upstreamOverride, catalogRoutes };
      return call("start_codex_proxy", { options });
    });
  }

  /** Starts the proxy, or updates its upstreams, and makes Codex's configuration lead to it. */
  private async connect(permit: WritePermit) {
    this.startFailed = false;
    // Korvel's service may take long to answer. The user's relay services needn't wait for that.
    await this.updateProxy(permit, null);
    const answer = await readServiceConfig().catch((error) => {
      // Go on if the user's relay services can answer Codex in the meantime.
      const known = this.lastServiceConfig ?? (waitsInVain(error) ? null : incompleteConfig());
      if (known && usesRelayServices()) return known;
      throw error;
    });
    const serviceConfig = withActiveRoute(answer);
    const isComplete = serviceConfig.apiKey !== "";
    const preferredPort = rules.storedPort(localStorage.getItem(rules.portKey));
    const proxy = await this.updateProxy(permit, isComplete ? upstreamOf(serviceConfig) : null);
    const { running, port, localToken, generation } = proxy;
    if (!running || !port || !localToken) throw new Problem(t("provision.noChannel"));
    localStorage.setItem(rules.portKey, String(port));

    const config = {
      ...serviceConfig,
      baseUrl: `http://127.0.0.1:${port}/v1`,
      apiKey: localToken,
      providerName: providerName(serviceConfig),
      via: "proxy",
    };
    const status = await permit.write(() => call("apply_relay_config", { config }));
    await syncCatalog(permit);
    if (isComplete) this.lastServiceConfig = serviceConfig;
    this.generation = generation;
    this.update({ status });

    for (const { code, detail } of status.configChanges)
      report({ kind: "runtime", code: "codex_config_adjusted", message: code, detail });
    if (status.configChanges.some(({ code }) => code === "removed_external_model_catalog"))
      void codexRestart.noteSettings();
    if (this.providerName !== null && this.providerName !== config.providerName)
      void codexRestart.noteSettings();
    this.providerName = config.providerName;
    if (preferredPort !== null && port !== preferredPort) {
      codexRestart.needed.set("switch");
      void codexRestart.offer("port");
    }
    if (await call("codex_port_was_taken"))
      void tell({ title: t("service.portTaken"), text: t("service.portTakenText") });
  }

  /** Stops the proxy and restores Codex's own configuration. */
  private async disconnect(permit: WritePermit) {
    const { status } = this.state.get();
    await permit.write(() => call("stop_codex_proxy_cmd"));
    try {
      const providerId = this.lastServiceConfig?.providerId ?? status?.activeProvider;
      await permit.write(() => call("clear_relay_config", { providerId }));
      this.update({ status: null });
    } catch (error) {
      if (error instanceof Cancelled) throw error;
      reportFrom("stopService.clearRelayConfig")(error);
      this.update({ restoreFailure: textOf(error) });
    }
  }

  /** Undoes a start that has failed halfway. Keeps a configuration that another program has written. */
  private async undoStart(permit: WritePermit, failure: unknown) {
    this.startFailed = true;
    try {
      const status = await call("read_relay_status");
      this.update({ status });
      // If the cause passes by itself, leave Codex configured for Korvel. Codex's requests then wait until the
      // service can start.
      if (passesByItself(failure) && status.configOwner === "desktop") return;
      // The user may have taken Korvel out of "config.toml" during the start. Then Korvel's API key has to leave
      // "auth.json", too. Otherwise, Codex would send it to OpenAI.
      const isTakenOut = !status.configOwner && status.configReadable && status.appliedVia !== null;
      if (status.configOwner === "desktop" || isTakenOut) await this.disconnect(permit);
      else await permit.write(() => call("stop_codex_proxy_cmd"));
    } catch (error) {
      reportFrom("service.takeBack")(error);
    }
  }

  private async ownership() {
    const [status, proxy] = await Promise.all([call("read_relay_status"), call("codex_proxy_status")]);
    // If another program has replaced Korvel's provider, `status` doesn't show that any more once `giveWay` has
    // cleaned up Codex's files. So keep the old status as long as Codex uses that program's provider.
    const { status: old } = this.state.get();
    const isStillReplaced = rules.isReplaced(old) && old?.activeProvider === status.activeProvider;
    if (!this.isChanging() && !isStillReplaced) this.update({ status });
    return rules.ownershipOf(status, proxy);
  }

  /** `waited` tells whether Codex's requests waited for the service until now. */
  private async giveWay(seen: rules.Ownership, waited: boolean) {
    if (!this.isActive() && !(waited && seen === "externalCleared")) {
      if (seen === "otherProgram")
        this.update({ phase: "stopped", enabled: false, failure: null, restoreFailure: null });
      if (seen === "externalCleared") this.update({ restoreFailure: null });
      return;
    }
    if (seen === "ours" || seen === "unknown") return;

    // Another program or the user has changed Codex's configuration. Keep that change, and stop the proxy.
    const { status } = this.state.get();
    const transition = serviceGate.transition();
    this.revision++;
    try {
      // If Korvel's provider is no longer in use, also restore the user's API key. Otherwise, Codex would send
      // Korvel's API key to OpenAI.
      if (seen === "externalCleared") await this.disconnect(transition);
      else await transition.write(() => call("stop_codex_proxy_cmd"));
    } finally {
      transition.finish();
    }
    if (seen !== "otherProgram") storeEnabled(false);
    this.update({ phase: "stopped", enabled: false, failure: null, status });
    this.displacedBy.set(seen);
  }
}

const stateAtFirst = (): ServiceState => ({
  phase: storedEnabled() ? "starting" : "stopped",
  failure: null,
  enabled: storedEnabled(),
  status: null,
  restoreFailure: null,
});

/**
 * Returns whether a start has failed only because Korvel's server can't be reached, has an error or gets too
 * many requests.
 */
const passesByItself = (failure: unknown) =>
  failure instanceof RelayOfflineError ||
  (failure instanceof ApiError && (failure.status >= 500 || failure.status === 429));

/**
 * Returns whether Codex would wait for Korvel's server forever, because the server refuses. If the user has chosen
 * a relay service, nothing waits, because that service answers all requests.
 */
const waitsInVain = (failure: unknown) => !passesByItself(failure) && !chosenRelayService();

/**
 * Returns a configuration for the time until Korvel's service answers. It has no API key, so only relay services
 * can work with it. Returns null if Korvel doesn't know any model yet, which Codex's configuration needs.
 */
function incompleteConfig(): RelayConfig | null {
  const [model] = storedModels();
  const unknown = { baseUrl: "", apiKey: "", providerName: "", via: null };
  return model === undefined ? null : { ...unknown, model, providerId: "custom" };
}

const readServiceConfig = async () =>
  request<RelayConfig>("GET", `/api/relay/config?deviceId=${encodeURIComponent(await deviceId())}`);

const upstreamOf = ({ baseUrl, apiKey }: RelayConfig): ProxyUpstreamConfig => ({
  baseUrl,
  apiKey,
  modelOverride: null,
  relayId: null,
  label: null,
});

/**
 * Korvel's service can be reached through several addresses. Returns `serviceConfig` with the address that
 * the page uses at the moment.
 */
function withActiveRoute(serviceConfig: RelayConfig): RelayConfig {
  const origin = routes.view.get().state?.origin;
  return origin ? { ...serviceConfig, baseUrl: `${origin}/v1` } : serviceConfig;
}

export const korvelService = new ServiceControl();
