import { expect, test } from "vitest";
import { runwayOf } from "./rules";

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
