import { t } from "../i18n";

/** The end of an operation that has failed: the states to store in the database, and a sentence for the user. */
interface Outcome {
  delivery: "accepted" | "delivered" | "indeterminate";
  effect: "none" | "possible" | "confirmed";
  state: "failed" | "indeterminate";
  reasonCode: string;
  message: string;
}

/** What is known about a run that has failed. */
interface Facts {
  /**
   * If the run couldn't start because the thread was in use: who was using it, such as "local_external" for
   * another program. Otherwise null.
   */
  owner: string | null;
  /** Another program on this computer has the Codex thread open. */
  writerConflict: boolean;
  /** Codex is working on the thread for another program. */
  runningElsewhere: boolean;
  stalled: boolean;
  /** Codex has received the phone's message, so it may already have changed files. */
  submitted: boolean;
  /** Codex has completed the turn. */
  finished: boolean;
}

const untouched = { delivery: "accepted", effect: "none", state: "failed" } as const;
const unclear = { delivery: "indeterminate", effect: "possible", state: "indeterminate" } as const;

export function outcomeOf(facts: Facts): Outcome {
  if (facts.owner === "unknown")
    return { ...untouched, reasonCode: "owner_unknown", message: t("zelvo.outcome.owner_unknown") };
  if (facts.owner === "zelvo")
    return { ...untouched, reasonCode: "owner_busy", message: t("zelvo.outcome.owner_busy") };
  if (facts.writerConflict && !facts.runningElsewhere)
    return {
      ...untouched,
      reasonCode: "local_writer_needs_choice",
      message: t("zelvo.outcome.local_writer_needs_choice"),
    };
  if (facts.writerConflict || facts.owner === "local_external")
    return {
      ...untouched,
      reasonCode: "local_writer_still_active",
      message: t("zelvo.outcome.local_writer_still_active"),
    };
  if (facts.stalled)
    return { ...unclear, reasonCode: "codex_stalled", message: t("zelvo.outcome.codex_stalled") };
  if (facts.finished)
    return {
      delivery: "delivered",
      effect: "confirmed",
      state: "failed",
      reasonCode: "artifact_persistence_failed",
      message: t("zelvo.outcome.artifact_persistence_failed"),
    };
  if (facts.submitted)
    return {
      ...unclear,
      reasonCode: "effect_result_unknown",
      message: t("zelvo.outcome.effect_result_unknown"),
    };
  return { ...untouched, reasonCode: "runner_start_failed", message: t("zelvo.outcome.runner_start_failed") };
}
