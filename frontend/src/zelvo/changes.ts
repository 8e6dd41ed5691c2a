import { reportFrom } from "../account/reporter";
import type {
  ApprovalRecord,
  ArtifactRecord,
  OperationRecord,
  OwnershipRecord,
  TimelineRecord,
} from "../native/contract";

/** A change in Zelvo's database that phones should learn of. */
export type Change =
  | { kind: "event"; event: TimelineRecord }
  | { kind: "operation"; operation: OperationRecord }
  | { kind: "approval"; approval: ApprovalRecord }
  | { kind: "ownership"; ownership: OwnershipRecord }
  | { kind: "artifact"; artifact: ArtifactRecord };

type Follower = (change: Change) => void;

const followers = new Set<Follower>();

/** Tells all followers about a change. If one of them fails, the others and the caller go on. */
export function publish(change: Change) {
  for (const follower of [...followers])
    try {
      follower(change);
    } catch (error) {
      reportFrom("zelvo.publish")(error);
    }
}

/** Tells `follower` of every change, until the returned function is called. */
export function followChanges(follower: Follower): () => void {
  followers.add(follower);
  return () => void followers.delete(follower);
}
