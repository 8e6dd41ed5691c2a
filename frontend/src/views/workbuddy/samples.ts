import type { FakeBridge } from "../../../test/fakeBridge";
import type { ModelBinding, WorkBuddyStatus } from "../../native/contract";

/** WorkBuddy without any models from Korvel. */
export const untouched: WorkBuddyStatus = {
  installed: true,
  version: "2.4.1",
  directory: "/home/ann/.workbuddy",
  revision: "r1",
  models: [],
  appliedCount: 0,
  running: false,
  pending: false,
  conflictCount: 0,
  foreignOwner: false,
  needsUpdate: false,
};

export const applied = (models: ModelBinding[]): WorkBuddyStatus => ({
  ...untouched,
  revision: "r2",
  running: true,
  appliedCount: models.length,
  models: models.map((binding) => ({ ...binding, menuId: binding.model, displayMenuId: binding.model })),
});

export default function fill(bridge: FakeBridge) {
  let now = untouched;
  bridge
    .answer("workbuddy_session", () => null)
    .answer("workbuddy_status", () => now)
    .answer("workbuddy_apply", ({ models }) => (now = applied(models)))
    .answer("workbuddy_remove", () => {
      now = untouched;
      return { retainedCount: 0 };
    });
}
