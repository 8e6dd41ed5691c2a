import { expect, test } from "vitest";
import { effectiveWindow } from "../../catalog/windows";
import { configOf, windowProblem } from "./rules";

const range = { min: 200_000, max: 400_000 };
const models = [
  { slug: "a", displayName: "A", defaultWindow: 200_000, maxWindow: 400_000 },
  { slug: "fixed", displayName: "Fixed", defaultWindow: 100_000, maxWindow: 100_000 },
];

test.each<[string, string | null, number | null]>([
  ["", null, null],
  ["200,000", null, 200_000],
  [" 300，000 ", null, 300_000],
  ["1.5e5", "请输入不超过 400,000 的整数", null],
  ["-300000", "请输入不超过 400,000 的整数", null],
  ["400001", "请输入不超过 400,000 的整数", 400_001],
  ["199999", "不能低于 200,000", 199_999],
])("%j as a limit", (text, problem, tokens) => {
  expect(windowProblem(text, range)).toBe(problem);
  const form = { mode: "perModel" as const, global: "1", perModel: { a: text, fixed: "5", gone: "9" } };
  expect(configOf(form, models).perModel).toEqual(tokens === null ? {} : { a: tokens });
});

test.each([
  [null, 200_000],
  [100_000, 200_000],
  [300_000, 300_000],
  [900_000, 400_000],
])("a model that should have %s gets %s", (global, tokens) => {
  expect(effectiveWindow({ mode: "global", global, perModel: { a: 1 } }, models[0]!)).toBe(tokens);
});
