import { expect, test } from "vitest";
import { bridge } from "../../test/setup";
import { Timeline } from "./timeline";

test("a text that grows too long is cut behind a whole emoji", async () => {
  bridge.answer("zelvo_append_timeline_event", ({ input }) => ({
    ...input,
    epoch: "e1",
    seq: 1,
    createdAt: 1,
  }));
  const timeline = new Timeline("thread", "operation");
  const start = "a".repeat(199_999);
  for (const text of [start, "😀", "b", "c"]) timeline.note("codex.assistant-delta", { text, itemId: "m" });
  await timeline.settled();
  expect(bridge.callsOf("zelvo_append_timeline_event").map(({ input }) => input.payload)).toEqual([
    { text: `${start}😀…`, itemId: "m" },
  ]);
});
