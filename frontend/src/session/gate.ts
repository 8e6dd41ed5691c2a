import { t } from "../i18n";
import { oneByOne } from "../waiting";

/** Thrown to end work that is no longer wanted, for example after signing out. Never reported or shown. */
export class Cancelled extends Error {
  override name = "Cancelled";
  constructor() {
    super(t("gate.cancelled"));
  }
}

/**
 * Allows changes to the proxy and to Codex's configuration. Every permit becomes invalid when the user signs
 * out. Most permits also become invalid when Korvel's service is switched on or off.
 */
export interface WritePermit {
  isValid(): boolean;
  /** Throws `Cancelled` if the permit is no longer valid. */
  check(): void;
  /**
   * Calls `run`, which changes the proxy or Codex's configuration, after all earlier changes have ended.
   * Throws `Cancelled` if the permit has become invalid.
   */
  write<Result>(run: () => Promise<Result>): Promise<Result>;
}

export interface Transition extends WritePermit {
  /** Returns false once the service is being switched on or off again, or a user has signed in or out. */
  isLatest(): boolean;
  finish(): void;
}

/**
 * Hands out permits for changing the proxy and Codex's configuration. When Korvel's service is switched on or
 * off, permits from `capture` become invalid, so that other changes don't interfere. The gate is open while a
 * user is signed in. Closing it ends all permits.
 */
export class ServiceGate {
  private revision = 0;
  private closings = 0;
  private enabled = false;
  private transitioning = false;

  open() {
    this.revision++;
    this.enabled = true;
    this.transitioning = false;
  }

  close() {
    this.revision++;
    this.closings++;
    this.enabled = false;
    this.transitioning = false;
  }

  /** Returns a permit that becomes invalid when the service is switched on or off. */
  capture(): WritePermit {
    const revision = this.revision;
    const begun = this.enabled && !this.transitioning;
    return this.permit(() => begun && this.revision === revision);
  }

  /**
   * Returns a permit that is valid until the user signs out, even while the service is switched on or off.
   */
  captureForSession(): WritePermit {
    const closings = this.closings;
    return this.permit(() => this.enabled && this.closings === closings);
  }

  /** Begins to switch the service on or off. The returned permit is valid until the user signs out. */
  transition(): Transition {
    const revision = ++this.revision;
    this.transitioning = true;
    const isLatest = () => this.revision === revision;
    return {
      ...this.captureForSession(),
      isLatest,
      finish: () => {
        if (isLatest()) this.transitioning = false;
      },
    };
  }

  /**
   * Runs a change after all earlier ones, without a permit. For example, signing out restores Codex's
   * configuration in this way.
   */
  readonly writeAnyway = oneByOne();

  private permit(isValid: () => boolean): WritePermit {
    const check = () => {
      if (!isValid()) throw new Cancelled();
    };
    return {
      isValid,
      check,
      write: (run) =>
        this.writeAnyway(async () => {
          check();
          const result = await run();
          check();
          return result;
        }),
    };
  }
}

export const serviceGate = new ServiceGate();
