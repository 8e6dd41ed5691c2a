import { t } from "../i18n";
import { oneByOne } from "../waiting";

/** Thrown by a permit that is no longer valid, to end the work that needs it. Never reported or shown. */
export class Cancelled extends Error {
  override name = "Cancelled";
  constructor() {
    super(t("gate.cancelled"));
  }
}

/** Allows native writes until the service is switched on or off, or the user signs out. */
export interface WritePermit {
  isValid(): boolean;
  /** Throws `Cancelled` if the permit is no longer valid. */
  check(): void;
  /** Runs a native write after all earlier ones. Throws `Cancelled` if the permit has become invalid. */
  write<Result>(run: () => Promise<Result>): Promise<Result>;
}

export interface Transition extends WritePermit {
  /** Returns false once another transition has begun, or the gate was opened or closed. */
  isLatest(): boolean;
  finish(): void;
}

/**
 * Guards the native writes that depend on whether the service is on. None of them runs while the service is
 * being switched, or after the session has ended. The gate is open while a user is signed in.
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
   * Returns a permit that is valid until the gate is closed, even while the service is switched on or off.
   */
  captureForSession(): WritePermit {
    const closings = this.closings;
    return this.permit(() => this.enabled && this.closings === closings);
  }

  /** Begins to switch the service on or off. The returned permit is valid until the gate is closed. */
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

  /** Runs a write after all earlier ones, even if the gate is closed, as at the end of a session. */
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
