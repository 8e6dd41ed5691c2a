import { call } from "../native";
import type { OwnershipRecord } from "../native/contract";
import type { StartRunner } from "./runner";
import { changeThreadOwner } from "./store";
import { within } from "../waiting";

const probeLimitMs = 10_000;

/**
 * Checks whether another program has a thread open, unless `known` already says that none has. Stores and
 * returns the result.
 */
export async function recheckOwnership(
  known: OwnershipRecord,
  startRunner: StartRunner,
): Promise<OwnershipRecord> {
  const { threadId } = known;
  if (known.owner === "idle" || known.owner === "zelvo") return known;
  const { codexThreadId, runtimeCwd, billingScopeId } = await call("zelvo_thread_execution_context", {
    threadId,
  });
  // If Codex hasn't created the thread yet, no other program can have it open, so the thread is free.
  const found = codexThreadId ? await probe(codexThreadId, runtimeCwd, billingScopeId, startRunner) : free;
  try {
    return await changeThreadOwner(known, ...found);
  } catch (error) {
    if (!String(error).includes("owner_generation_conflict")) throw error;
    return call("zelvo_ownership", { threadId });
  }
}

type Found = ["idle" | "local_external" | "unknown", reasonCode: string | null];

const free: Found = ["idle", null];
const unknown: Found = ["unknown", "ownership_probe_failed"];

/** Returns whether Codex has refused to open a thread because another program has it open. */
export const isWriterConflict = (error: unknown) => /active writer/i.test(String(error));

/**
 * Returns whether Codex has saved nothing of a thread, because the disk was full when the thread began. Codex may
 * have answered the user nevertheless. After an edited message, a thread continues in another file, which has a
 * "_" in its name. If only that file is empty, the thread still has its earlier messages.
 */
export const isEmptyThread = (error: unknown) => /rollout-[^/_]*\.jsonl is empty/.test(String(error));

/** Returns whether Codex can't find a thread: the user has deleted it, or Codex could never save it. */
export const isMissingThread = (error: unknown) => /no rollout found/i.test(String(error));

async function probe(
  codexThreadId: string,
  cwd: string,
  billingScopeId: string,
  startRunner: StartRunner,
): Promise<Found> {
  let found = unknown;
  try {
    const runner = await startRunner({ billingScopeId, probe: true });
    try {
      await within(probeLimitMs, runner.client.initialize(), "app-server initialize");
      await within(probeLimitMs, runner.client.resumeThread(codexThreadId, { cwd }), "thread/resume");
      found = free;
    } catch (error) {
      if (isWriterConflict(error)) found = ["local_external", "local_writer_active"];
      else if (isEmptyThread(error) || isMissingThread(error)) found = free;
    }
    await runner.stop();
  } catch {
    return unknown;
  }
  return found;
}
