import { t } from "../i18n";
import { oneByOne } from "../waiting";

/** Ends an operation that the state of the service has overtaken. Never reported, never shown. */
export class Cancelled extends Error {
  override name = "Cancelled";
  constructor() {
    super(t("gate.cancelled"));
  }
}

export interface Operation {
  isValid(): boolean;
  /** Throws `Cancelled` when the operation is no longer valid. */
  check(): void;
  /** Runs a native write after all earlier ones, if the operation is valid before and after it. */
  write<Result>(run: () => Promise<Result>): Promise<Result>;
}

export interface Transition extends Operation {
  /** No other transition, opening or closing came since. */
  isLatest(): boolean;
  finish(): void;
}

/**
 * Every write that depends on whether the service runs goes through here, so that none overtakes a
 * switch of the service or outlives the session. Open while a user is signed in.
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

  /** For work beside the switch: any transition ends it. */
  capture(): Operation {
    const revision = this.revision;
    const begun = this.enabled && !this.transitioning;
    return this.operation(() => begun && this.revision === revision);
  }

  /** For what may wait for a switch of the service: only closing the gate ends it. */
  stay(): Operation {
    const closings = this.closings;
    return this.operation(() => this.enabled && this.closings === closings);
  }

  /** For switching the service itself: only closing the gate ends it. */
  transition(): Transition {
    const revision = ++this.revision;
    this.transitioning = true;
    const isLatest = () => this.revision === revision;
    return {
      ...this.stay(),
      isLatest,
      finish: () => {
        if (isLatest()) this.transitioning = false;
      },
    };
  }

  /** Runs a write after all earlier ones, whatever the gate's state: what must happen when the session ends. */
  readonly writeAnyway = oneByOne();

  private operation(isValid: () => boolean): Operation {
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
