import { afterEach, expect, test, vi } from "vitest";
import { refusal } from "../../test/fakeService";
import { fillSamples } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import type { NotificationRecord, OperationRecord, OperationState } from "../native/contract";
import { publish } from "./changes";
import { keepNotifying } from "./outbox";

let stop = () => {};
afterEach(() => {
  stop();
  vi.useRealTimers();
});

const operation = (state: OperationState): OperationRecord => ({
  operationId: "o1",
  clientOperationId: "c1",
  deviceId: "phone",
  threadId: "t1",
  state,
  deliveryState: "delivered",
  effectState: "confirmed",
  codexTurnId: null,
  createdAt: 1,
  updatedAt: 1,
  duplicate: false,
});

test("what the user must know stays in the outbox until the service has taken it", async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  fillSamples(bridge, service);
  const waiting: NotificationRecord[] = [];
  bridge
    .answer("zelvo_notification_target", () => ({
      phoneDeviceId: "phone",
      threadId: "t1",
      opaqueThreadToken: "secret",
    }))
    .answer("zelvo_enqueue_notification", ({ input }) => {
      const entry: NotificationRecord = {
        ...input,
        state: "pending",
        attempts: 0,
        availableAt: 0,
        createdAt: 0,
        updatedAt: 0,
      };
      waiting.push(entry);
      return entry;
    })
    .answer("zelvo_claim_notifications", ({ limit }) => waiting.slice(0, limit!))
    .answer("zelvo_complete_notification", ({ notificationId }) => {
      waiting.splice(
        0,
        waiting.length,
        ...waiting.filter((entry) => entry.notificationId !== notificationId),
      );
      return null;
    })
    .answer("zelvo_fail_notification", () => null);

  let visible = true;
  let reachable = false;
  service.answer("POST /api/zelvo/notifications", () => (reachable ? {} : refusal(503)));
  stop = keepNotifying((phone, thread) => visible && phone === "phone" && thread === "t1");
  publish({ kind: "operation", operation: operation("succeeded") });
  await vi.waitFor(() => expect(bridge.callsOf("zelvo_notification_target")).toHaveLength(1));
  await vi.advanceTimersByTimeAsync(0);
  visible = false;
  publish({ kind: "operation", operation: operation("running") });
  publish({ kind: "operation", operation: operation("failed") });
  await vi.waitFor(() => expect(bridge.callsOf("zelvo_fail_notification")).toHaveLength(1));
  expect(bridge.callsOf("zelvo_enqueue_notification")).toMatchObject([
    { input: { deviceId: "phone", dedupeKey: "operation:o1:recoverable_error" } },
  ]);

  reachable = true;
  await vi.advanceTimersByTimeAsync(5_000);
  await vi.waitFor(() => expect(waiting).toEqual([]));
  expect(service.requestsTo("POST /api/zelvo/notifications").at(-1)!.body).toMatchObject({
    kind: "recoverable_error",
    phoneDeviceId: "phone",
    opaqueThreadToken: "secret",
  });
});
