import { expect, onTestFinished, test, vi } from "vitest";
import { refusal } from "../../test/fakeService";
import { fillSamples, user } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import { signIn } from "../signin/lifecycle";
import { followTeamMessages } from "./notifications";

test("a team's messages are marked read once they were shown, and shown once", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  fillSamples(bridge, service);
  signIn({ token: "t1", user });
  let unread = ["m1", "m2", "m3"];
  service.answer("GET /api/hub/notifications", () => ({
    notifications: unread.map((id) => ({ id, title: "云杉工作室", message: id, workspaceId: "team-1" })),
  }));
  service.answer("POST /api/hub/notifications", refusal(503));
  bridge.answerShell("notification|is_permission_granted", () => false);
  bridge.answerShell("notification|request_permission", () => "denied");
  onTestFinished(followTeamMessages());
  const marked = () => service.requestsTo("POST /api/hub/notifications").map(({ body }) => body);

  // Without system notifications, the page shows one message at a time.
  await vi.advanceTimersByTimeAsync(3_000);
  expect(marked()).toEqual([{ ids: ["m1"] }]);
  service.answer("POST /api/hub/notifications", ({ body }) => {
    unread = unread.filter((id) => !(body as { ids: string[] }).ids.includes(id));
  });
  await vi.advanceTimersByTimeAsync(15_000);
  expect(marked()[1]).toEqual({ ids: ["m1", "m2"] });

  bridge.answerShell("notification|is_permission_granted", () => true);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(bridge.callsOf("notify_system").map(({ body }) => body)).toEqual(["m3"]);
  expect(unread).toEqual([]);
});

test("messages that come after their reader has left are shown to nobody else", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  fillSamples(bridge, service);
  signIn({ token: "t1", user });
  service.answer("GET /api/hub/notifications", () => {
    signIn({ token: "t2", user: { id: "u2", phone: "13900139000" } });
    return { notifications: [{ id: "m9", title: "云杉工作室", message: "m9", workspaceId: "team-1" }] };
  });
  onTestFinished(followTeamMessages());
  await vi.advanceTimersByTimeAsync(3_000);
  expect(bridge.callsOf("notify_system")).toEqual([]);
});
