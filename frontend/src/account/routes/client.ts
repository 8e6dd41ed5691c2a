import { t } from "../../i18n";
import { call, on } from "../../native";
import type { RouteCatalog, RoutePreferences, RouteState } from "../../native/contract";
import { Problem } from "../../problem";
import { oneByOne } from "../../waiting";
import { runWhile } from "../../watched";
import { noteAnswer } from "../outage";
import { report } from "../reporter";
import { clientHeaders, send } from "../transport";
import * as rules from "./rules";
import { type Measurement, originInUse, routeView } from "./state";

/** Detail of the window event "korvel:api-endpoint-changed". */
export interface EndpointChange {
  kind: "primary" | "backup";
  origin: string;
  reason: string;
  originChanged: boolean;
}

const probes = 3;
const startAttempts = 4;
const backAgainMs = 60_000;

/**
 * Manages the network routes: several addresses at which Korvel's service can be reached. Measures how fast
 * they answer, and tells the native side which one to use.
 */
class RouteClient {
  readonly view = routeView;
  readonly origin = originInUse;
  private started: Promise<void> = Promise.resolve();
  private readonly inTurn = oneByOne();
  private stopListening = () => {};
  /**
   * Why the page is changing the network route right now, or null if it isn't. Stored here because the native
   * side reports the change with an event that doesn't contain the reason.
   */
  private committing: string | null = null;

  /**
   * Loads the network routes. If that fails, the page keeps using the last known route, or the built-in one.
   */
  start(): Promise<void> {
    this.stopListening();
    this.view.set({ development: false, state: null, measurements: {} });
    this.started = this.load();
    return this.started;
  }

  /** Resolves as soon as requests can be sent. */
  async ready() {
    let unwatch = () => {};
    const known = new Promise<void>((resolve) => {
      const look = () => this.view.get().state?.origin && resolve();
      unwatch = this.view.watch(look);
      look();
    });
    await Promise.race([known, this.started.catch(() => {})]).finally(unwatch);
  }

  /**
   * Stores what the native side has sent about the network routes, unless the page already has newer data.
   */
  accept(next: RouteState, reason: string) {
    const view = this.view.get();
    const last = view.state;
    if (last && next.revision <= last.revision) return;
    const { measurements } = view;
    // With the reason "failover" or "native", the native side has left the old route because it failed. So
    // mark that route as failed.
    const failed = next.origin !== last?.origin && ["failover", "native"].includes(reason) && last?.origin;
    this.view.set({
      ...view,
      state: next,
      measurements: failed ? { ...measurements, [failed]: noAnswer(t("route.failed")) } : measurements,
    });
    if (!next.origin) return;
    const primary = next.catalog?.routes.find((route) => route.primary);
    const detail: EndpointChange = {
      kind: !primary || rules.originOf(primary) === next.origin ? "primary" : "backup",
      origin: next.origin,
      reason,
      originChanged: Boolean(last?.origin) && last?.origin !== next.origin,
    };
    window.dispatchEvent(new CustomEvent("korvel:api-endpoint-changed", { detail }));
  }

  /** Uses the route with this id from now on, or the fastest one if `id` is null. */
  choose(id: string | null) {
    return this.act(async (preferences) => {
      const route = rules.routesOf(preferences).find((route) => route.id === id);
      if (id && !route) throw new Problem(t("route.gone"));
      const origin = route ? rules.originOf(route) : await this.fastest(null);
      return [origin, { ...preferences, manualId: id }];
    });
  }

  addCustom(name: string, address: string) {
    return this.act(async (preferences) => {
      const id = rules.customPrefix + crypto.randomUUID();
      const next = rules.withCustomRoute(preferences, { name, address, id }, this.view.get().development);
      return [rules.originOf(next.custom.at(-1)!), next];
    });
  }

  removeCustom(id: string) {
    return this.act(async (preferences, state) => {
      const next = rules.withoutCustomRoute(preferences, id);
      return [rules.originToKeep(next, state, next.manualId), next];
    });
  }

  /** Tests the route in use. Returns whether it answers. */
  async probe(): Promise<boolean> {
    const origin = this.origin();
    const measurement = await probe(origin);
    this.note(origin, measurement);
    return measurement.ms !== null;
  }

  /**
   * Measures every route, then switches to the fastest one, with two exceptions. A route that the user has
   * chosen is used whenever it answers. Without such a choice, the primary route is used as soon as it
   * answers again after a failure.
   */
  async measure() {
    const { state } = this.view.get();
    if (!state?.preferences) return;
    const found = await Promise.all(
      state.origins.map(async (origin) => [origin, await probe(origin)] as const),
    );
    const view = this.view.get();
    if (view.state?.revision !== state.revision) return;
    const measurements = Object.fromEntries(found);
    this.view.set({ ...view, measurements });
    const main = rules.mainOrigin(state.preferences);
    const isBack = view.measurements[main]?.ms === null && measurements[main]?.ms !== null;
    const best = isBack ? main : await this.fastest(state.preferences.manualId ?? null);
    if (best !== state.origin) await this.commit(best, state.preferences, state, "measured");
    if (found.some(([origin, { ms }]) => origin === this.origin() && ms !== null)) noteAnswer(true);
  }

  private isOnBackup() {
    const { state } = this.view.get();
    return Boolean(state?.preferences) && rules.mainOrigin(state!.preferences!) !== state!.origin;
  }

  /**
   * Measures the routes every minute until the returned function is called. `measure` switches back to the
   * main route once that answers again.
   */
  private keepMeasuring() {
    const measure = () =>
      this.measure().catch((error) =>
        report({ kind: "network", message: String(error), path: "routes.measure" }),
      );
    const timer = setInterval(measure, backAgainMs);
    return () => clearInterval(timer);
  }

  private async load() {
    const development = await call("network_route_is_dev");
    this.view.set({ ...this.view.get(), development });
    const undo = [
      runWhile(
        () => this.isOnBackup(),
        this.view.watch,
        () => this.keepMeasuring(),
      ),
      on("desktop-network-route-changed", (state) => this.accept(state, this.committing ?? "native")),
      on("presence-heartbeat", ({ origin, latencyMs, atMs }) => {
        if (latencyMs !== null) this.note(origin, { ms: latencyMs, from: "heartbeat", atMs });
      }),
    ];
    this.stopListening = () => undo.forEach((stop) => stop());
    this.accept(await call("network_route_snapshot"), "start");

    const catalog = await readCatalog(development);
    for (let attempt = 0; attempt < startAttempts; attempt++) {
      const state = this.view.get().state!;
      const older = state.preferences ? null : rules.olderChoices(localStorage, development);
      const { custom, manualId = null } = state.preferences ?? older!;
      const preferences = { catalog, custom, manualId };
      const origin = rules.originToKeep(preferences, state, manualId, older?.selectedId ?? null);
      if (await this.commit(origin, preferences, state, "start")) return;
    }
    report({ kind: "network", message: t("route.notCommitted") });
    throw new Error(t("route.overtaken"));
  }

  /** Changes the network routes as the user wants. Changes run one after the other. */
  private act(
    change: (preferences: RoutePreferences, state: RouteState) => Promise<[string, RoutePreferences]>,
  ) {
    return this.inTurn(async () => {
      const { state } = this.view.get();
      if (!state?.preferences) throw new Problem(t("route.notLoaded"));
      const [origin, preferences] = await change(state.preferences, state);
      if (!(await this.commit(origin, preferences, state, "user"))) throw new Problem(t("route.changed"));
    });
  }

  /**
   * Asks the native side to change the network routes. Returns false if it refuses, because the routes are no
   * longer as in `basis`.
   */
  private async commit(origin: string, preferences: RoutePreferences, basis: RouteState, reason: string) {
    this.committing = reason;
    const answer = await call("configure_network_route", {
      origin,
      preferences,
      expectedRevision: basis.revision,
    }).finally(() => (this.committing = null));
    this.accept(answer.state, reason);
    return answer.status === "applied";
  }

  private async fastest(manualId: string | null) {
    const samples = Object.entries(this.view.get().measurements).flatMap(([origin, { ms }]) =>
      ms === null ? [] : [{ origin, ms }],
    );
    return (await call("choose_network_route", { samples, manualId })).origin;
  }

  private note(origin: string, measurement: Measurement) {
    const view = this.view.get();
    if (measurement.atMs < (view.measurements[origin]?.atMs ?? 0)) return;
    this.view.set({ ...view, measurements: { ...view.measurements, [origin]: measurement } });
    if (measurement.ms !== null && origin === this.origin()) noteAnswer(true);
  }
}

async function readCatalog(development: boolean): Promise<RouteCatalog> {
  for (const source of development ? ["oss"] : ["oss", "site"]) {
    try {
      return rules.checkedCatalog(await call("fetch_relay_route_catalog", { source }), development);
    } catch (error) {
      report({ kind: "network", message: t("route.catalogFailed"), detail: `${source}: ${error}` });
    }
  }
  return rules.builtInCatalog(development);
}

const noAnswer = (failure: string): Measurement => ({
  ms: null,
  from: "probe",
  atMs: Date.now(),
  failure,
});

async function probe(origin: string): Promise<Measurement> {
  const once = async () => {
    const startedAt = performance.now();
    const answer = await send({
      url: `${origin}/api/health?routeProbe=${Date.now()}-${Math.random().toString(36).slice(2)}`,
      headers: { ...clientHeaders(), "cache-control": "no-cache" },
      timeoutMs: 10_000,
      useActiveRoute: false,
    });
    if (!answer.ok) throw new Error(t("route.status", { status: answer.status }));
    if (JSON.parse(answer.body)?.ok !== true) throw new Error(t("route.notRelay"));
    return performance.now() - startedAt;
  };
  const answers = await Promise.allSettled(Array.from({ length: probes }, once));
  const times = answers.flatMap((answer) =>
    answer.status === "fulfilled" ? [Math.round(answer.value)] : [],
  );
  const failed = answers.find((answer) => answer.status === "rejected");
  const ms = rules.median(times);
  return ms === null ? noAnswer(String(failed?.reason.message)) : { ms, from: "probe", atMs: Date.now() };
}

export const routes = new RouteClient();
