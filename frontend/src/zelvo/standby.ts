import { request } from "../account/client";
import { report, reportFrom } from "../account/reporter";
import { keepAwakeForPhones } from "../desktop/sleep";
import { t } from "../i18n";
import { call, on } from "../native";
import { Problem, textOf } from "../problem";
import { korvelService } from "../service/control";
import { session } from "../session/session";
import { Watched } from "../watched";
import { Coordinator } from "./coordinator";
import { tellOfDamage } from "./damage";
import { followRemovals, isGranted, keepGrants, stopGrants } from "./grants";
import { followLink } from "./link";
import { clearLog, log } from "./log";
import { keepNotifying } from "./outbox";
import { PhoneProtocol } from "./protocol/phones";
import { allowedProjects, loadProjects, readEnabled, storeEnabled } from "./projects";
import { checkReadiness, type Readiness } from "./readiness";
import { startRunner } from "./runner";

export interface StandbyState {
  status: "stopped" | "starting" | "running" | "error";
  error: string | null;
  connectedPhones: number;
  activeRunners: number;
  /** Whether Codex could work for phones when this was last checked. Null before the first check. */
  readiness: Readiness | null;
}

/** Thrown to interrupt the start of standby if `stop` was called in the meantime. */
class Superseded extends Error {}

/** Thrown before anything was started, because Codex can't work on this computer yet. */
class NotReady extends Problem {}

/**
 * While standby is running, this computer receives messages from the user's phones and lets Codex work on
 * them.
 */
class Standby {
  readonly state = new Watched<StandbyState>({
    status: "stopped",
    error: null,
    connectedPhones: 0,
    activeRunners: 0,
    readiness: null,
  });
  private starts = 0;
  private starting: Promise<void> | null = null;
  private stopping: Promise<void> | null = null;
  private userId: string | null = null;
  private codexPath: string | null = null;
  private detach: (() => void)[] = [];
  private readonly coordinator = new Coordinator(
    (options) => startRunner({ ...options, codexPath: this.codexPath }),
    () => allowedProjects.get().map(({ id, path }) => ({ id, path })),
    ({ deviceId, projectId }) =>
      isGranted(deviceId) && allowedProjects.get().some(({ id }) => id === projectId),
  );
  private readonly protocol = new PhoneProtocol(this.coordinator, (peer, msg) =>
    call("p2p_send_zelvo", { peer, msg }),
  );

  constructor() {
    const { scheduler } = this.coordinator;
    scheduler.state.watch(() => this.update({ activeRunners: scheduler.state.get().activeRunners }));
    followRemovals((deviceId) => this.coordinator.cancelAllFrom(deviceId));
  }

  /** Starts standby. If that fails, the error tells the user what to do. */
  async start(): Promise<void> {
    await this.stopping;
    if (this.starting || this.state.get().status === "running") return;
    if (!korvelService.isActive()) throw new Problem(t("zelvo.ready.serviceNeeded"));
    const start = ++this.starts;
    this.starting = this.runStartSteps(() => {
      if (start !== this.starts) throw new Superseded();
    });
    try {
      await this.starting;
    } catch (error) {
      // Leave the clean-up to `stop`, which has ended this start.
      if (error instanceof Superseded) return;
      if (!(error instanceof NotReady)) await this.undoStartSteps();
      const status = error instanceof NotReady ? "stopped" : "error";
      this.update({ status, error: textOf(error) });
      throw error;
    } finally {
      this.starting = null;
    }
  }

  /** Stops standby. It stays off until the user switches it on again. */
  stop(): Promise<void> {
    if (!this.starting && this.state.get().status === "stopped") return Promise.resolve();
    return (this.stopping ??= this.switchOff().finally(() => (this.stopping = null)));
  }

  /** Starts standby if it was on when the application last ended. */
  async restore() {
    const userId = session.get().current?.user.id;
    if (!userId || !korvelService.isActive()) return;
    try {
      if (await readEnabled(userId)) await this.start();
    } catch {
      log("error", t("zelvo.standby.notRestored"));
    }
  }

  async checkReadiness(): Promise<Readiness> {
    const readiness = await checkReadiness();
    this.update({ readiness });
    return readiness;
  }

  private async runStartSteps(check: () => void) {
    clearLog();
    this.update({ status: "starting", error: null, connectedPhones: 0 });
    log("info", t("zelvo.standby.starting"));
    const readiness = await this.checkReadiness();
    check();
    if (!readiness.ok) throw new NotReady(readiness.reason!);
    const { current } = session.get();
    if (!current) throw new Problem(t("zelvo.signInFirst"));
    this.userId = current.user.id;
    this.codexPath = readiness.codexPath;
    await loadProjects(this.userId);
    check();

    // Listen first, because phones may connect as soon as `p2p_start` has returned.
    this.detach = [
      this.protocol.listen(),
      followLink((count) => this.update({ connectedPhones: count })),
      on("zelvo-store-damaged", (file) => void tellOfDamage(file)),
    ];
    const { addr } = await call("p2p_start");
    check();
    // If this fails, only report the error, because Korvel also sends this address with each presence
    // heartbeat.
    request("POST", "/api/remote/p2p/desktop-addr", { body: { addr } }).catch((error) => {
      report({ kind: "network", message: String(error), path: "zelvo.address" });
    });
    await keepGrants(this.userId);
    check();
    await this.coordinator.start();
    check();
    this.detach.push(
      keepNotifying((phone, threadId) => this.protocol.shows(phone, threadId)),
      // Schedule again after each change: operations may be waiting for a project that the user has just
      // allowed.
      allowedProjects.watch(() => void this.coordinator.schedule().catch(tell)),
    );
    // If the page was reloaded, phones may still be connected.
    const { sessions } = await call("p2p_status");
    this.update({ connectedPhones: sessions.length });
    this.protocol.open(sessions.map(({ peer }) => peer));
    await keepAwakeForPhones(true);
    await storeEnabled(this.userId, true);
    check();
    log("info", t("zelvo.standby.started"));
    this.update({ status: "running" });
  }

  private async switchOff() {
    this.starts++;
    await this.starting?.catch(() => {});
    await this.undoStartSteps();
    if (this.userId) await storeEnabled(this.userId, false).catch(tell);
    this.userId = null;
    this.update({ status: "stopped", error: null });
  }

  /** Stops everything that `runStartSteps` has started, even if a step fails. */
  private async undoStartSteps() {
    for (const detach of this.detach) detach();
    this.detach = [];
    await keepAwakeForPhones(false).catch(tell);
    await this.coordinator.stop().catch(tell);
    stopGrants();
    await call("p2p_stop").catch(tell);
    this.update({ connectedPhones: 0 });
  }

  private update(change: Partial<StandbyState>) {
    this.state.set({ ...this.state.get(), ...change });
  }
}

const tell = reportFrom("zelvo.standby");

export const standby = new Standby();

/**
 * Stops standby when Korvel's model service is switched off, because Codex can't work for phones without it.
 * When the service is switched on, starts standby if standby was on when Korvel last ended. Does this until
 * the returned function is called.
 */
export function followService(): () => void {
  let last: string | null = null;
  const follow = () => {
    const { phase } = korvelService.state.get();
    if (phase === last) return;
    last = phase;
    if (phase === "active") void standby.restore();
    if (phase === "stopping" || phase === "stopped") void standby.stop().catch(tell);
  };
  follow();
  return korvelService.state.watch(follow);
}
