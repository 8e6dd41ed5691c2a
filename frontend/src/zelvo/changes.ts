import { reportFrom } from "../account/reporter";
import type {
  ApprovalRecord,
  ArtifactRecord,
  OperationRecord,
  OwnershipRecord,
  TimelineRecord,
} from "../native/contract";

/** A change to the stored data about phones' tasks. Phones should be told about it. */
export type Change =
  | { kind: "event"; event: TimelineRecord }
  | { kind: "operation"; operation: OperationRecord }
  | { kind: "approval"; approval: ApprovalRecord }
  | { kind: "ownership"; ownership: OwnershipRecord }
  | { kind: "artifact"; artifact: ArtifactRecord };

type Follower = (change: Change) => void;

const followers = new Set<Follower>();

/** Calls all followers with a change. If one of them throws, the others are still called. */
export function publish(change: Change) {
  for (const follower of [...followers])
    try {
      follower(change);
    } catch (error) {
      reportFrom("zelvo.publish")(error);
    }
}

/** Calls `follower` with every change, until the returned function is called. */
export function followChanges(follower: Follower): () => void {
  followers.add(follower);
  return () => void followers.delete(follower);
}
