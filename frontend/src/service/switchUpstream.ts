import { type ChosenRelayService, chooseRelayService, chosenRelayService } from "../relays/choice";
import { Cancelled } from "../session/gate";
import { codexWaits, korvelService } from "./control";
import { usesRelayServices } from "./source";

/** The result of applying changed settings. A stopped service applies them at its next start. */
export type ApplyOutcome = "applied" | "stopped" | "cancelled";

/** Applies changed settings to the service, if it is on. Throws if that fails. */
export async function applySettings(): Promise<ApplyOutcome> {
  try {
    await korvelService.takeUpChoice();
    if (!(await korvelService.settled())) {
      // While Codex waits for Korvel's service, the user's relay services can answer at once.
      const canStart = usesRelayServices() && codexWaits(korvelService.state.get());
      return canStart && (await korvelService.start()) === "done" ? "applied" : "stopped";
    }
    return (await korvelService.renew()) === "done" ? "applied" : "cancelled";
  } catch (error) {
    if (error instanceof Cancelled) return "cancelled";
    throw error;
  }
}

/**
 * Makes `service` answer Codex, or Korvel's service if `service` is null. If that fails, restores the
 * previous choice.
 */
export async function switchUpstream(service: ChosenRelayService | null): Promise<ApplyOutcome> {
  const before = chosenRelayService();
  chooseRelayService(service);
  try {
    return await applySettings();
  } catch (error) {
    chooseRelayService(before);
    // The proxy may already use the new service, so apply the previous choice again.
    if (korvelService.isActive()) await korvelService.renew().catch(() => {});
    throw error;
  }
}
