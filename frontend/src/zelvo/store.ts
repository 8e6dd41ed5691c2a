import { call } from "../native";
import type {
  ApprovalRecord,
  OperationRecord,
  OwnershipRecord,
  TransitionOperationInput,
} from "../native/contract";
import { publish } from "./changes";

// These functions call `publish` after each change to the database, so that connected phones learn of it.

export async function changeOperationState(
  input: Omit<TransitionOperationInput, "codexTurnId"> & { codexTurnId?: string | null },
): Promise<OperationRecord> {
  const operation = await call("zelvo_transition_operation", { input: { codexTurnId: null, ...input } });
  publish({ kind: "operation", operation });
  return operation;
}

/**
 * Stores who is using the thread, such as "local_external" for another program. Throws if that has changed
 * since `known` was read.
 */
export async function changeThreadOwner(
  known: OwnershipRecord,
  owner: "idle" | "zelvo" | "local_external" | "unknown",
  reasonCode: string | null = null,
): Promise<OwnershipRecord> {
  const { threadId, generation: expectedGeneration } = known;
  const ownership = await call("zelvo_transition_ownership", {
    input: { threadId, expectedGeneration, owner, reasonCode },
  });
  publish({ kind: "ownership", ownership });
  return ownership;
}

export function publishApproval(approval: ApprovalRecord): ApprovalRecord {
  publish({ kind: "approval", approval });
  return approval;
}
