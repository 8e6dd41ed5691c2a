import { expect, test } from "vitest";
import { accountName, nameProblem, windowState } from "./rules";

test.each<[string, string | null]>([
  [" 实验室 2 号 ", null],
  ["a-b_c.d", null],
  ["12345678", null],
  ["123456789", "最多 8 个字"],
  ["工作!", "只能使用文字、数字、空格和 - _ ."],
  ["工\u200b作", null],
  ["\u200b".repeat(20) + "工作室工作室", "名称太长，请缩短一些"],
])("whether a service can be called %j", (name, problem) => {
  expect(nameProblem(name)).toBe(problem);
});

test("the next account begins with a name that no other has", () => {
  expect([accountName(["ChatGPT2"]), accountName(["chatgpt", "ChatGPT2"])]).toEqual(["ChatGPT", "ChatGPT3"]);
});

const now = 1_800_000_000;

test.each<[string, object, string]>([
  ["in use", { remainingPercent: 71.6, resetAt: now + 10_000 }, "剩余 72% · 3 小时后恢复"],
  ["used up", { remainingPercent: 0, limited: true, resetAt: now + 100_000 }, "已用尽 · 2 天后恢复"],
  ["full again by now", { remainingPercent: 40, resetAt: now - 1 }, "剩余 40%"],
  ["unknown", { remainingPercent: null, resetAt: null }, "—"],
])("a window of usage that is %s", (_, change, text) => {
  const window = { id: "main:primary_window", name: "模型使用", seconds: 18_000, limited: false };
  expect(windowState({ ...window, remainingPercent: null, resetAt: null, ...change }, now)).toBe(text);
});
