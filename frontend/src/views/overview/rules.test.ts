import { expect, test } from "vitest";
import { hourBars, runwayOf } from "./rules";

test.each([
  [0, [100], { level: "empty", days: 0 }],
  [-5, [], { level: "empty", days: 0 }],
  [90, [100, 0, 0], { level: "urgent", days: 0 }],
  [299, [100, 0, 100], { level: "low", days: 2 }],
  [300, [50, 150], { level: "fine", days: 3 }],
  [300, [0, 0], null],
])("a balance of %i after days that cost %j", (balance, costs, expected) => {
  const days = costs.map((costFen, index) => ({ date: `2026-01-0${index + 1}`, tokens: 0, costFen }));
  expect(runwayOf(balance, days)).toEqual(expected);
});

test("every hour has its bar, and a small one can still be seen", () => {
  const bars = hourBars([
    { hour: 8, tokens: 1, costFen: 0 },
    { hour: 23, tokens: 1000, costFen: 9 },
  ]);
  expect([bars.length, bars[7]!.height, bars[8]!.height, bars[23]!.height]).toEqual([24, 0, 4, 100]);
});
