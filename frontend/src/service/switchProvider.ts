import { type ChosenService, chooseService, chosenService } from "../providers/choice";
import { Cancelled } from "../session/gate";
import { korvelService } from "./control";

/** What became of changed settings: a service that is off takes them up with its next start. */
export type Taken = "applied" | "stopped" | "cancelled";

/** Lets the running service take up changed settings. Throws what failed. */
export async function applySettings(): Promise<Taken> {
  try {
    if (!(await korvelService.settled())) return "stopped";
    return (await korvelService.renew()) === "done" ? "applied" : "cancelled";
  } catch (error) {
    if (error instanceof Cancelled) return "cancelled";
    throw error;
  }
}

/**
 * Sends Codex's requests to this service from now on; null stands for Korvel's relay. When that fails,
 * they go where they went before.
 */
export async function switchTo(service: ChosenService | null): Promise<Taken> {
  const before = chosenService();
  chooseService(service);
  try {
    return await applySettings();
  } catch (error) {
    chooseService(before);
    // The proxy may know the new address already. What fails now, the service's own watch repairs.
    if (korvelService.isActive()) await korvelService.renew().catch(() => {});
    throw error;
  }
}
