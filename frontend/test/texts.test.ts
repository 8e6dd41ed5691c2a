import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";

const sources = import.meta.glob<string>(
  ["../src/**/*.{ts,tsx}", "!**/texts.ts", "!**/*.test.*", "!**/samples.*"],
  { query: "?raw", import: "default", eager: true },
);

/**
 * Error texts of Korvel's native code that the page recognises. It recognises other errors by the words in
 * `nativeWords`.
 */
const nativeTexts = [
  "这条本机会话当前无法访问",
  "审批已经处理或过期",
  "审批已经过期",
  "未找到电脑上的 ChatGPT 应用",
  "prompt 为空或超过本机安全上限",
  "该设备的直连会话已断开",
  "磁盘空间不足",
];
const nativeWords = ["官网", "手动安装", "官方指引"];

/** The page recognises a subscription plan by these words in its name, which the account service sends. */
const planWords = ["进阶", "加强", "标准"];

test("the native side still says what the page knows it by", () => {
  const files = readdirSync("../src", { recursive: true, encoding: "utf8" });
  const sources = files
    .filter((file) => file.endsWith(".cpp") && !file.endsWith("_test.cpp"))
    .map((file) => readFileSync(`../src/${file}`, "utf8"));
  const wanted = [...nativeTexts.map((text) => `"${text}"`), ...nativeWords];
  expect(wanted.filter((words) => !sources.some((source) => source.includes(words)))).toEqual([]);
});

test("what people read stands in a texts.ts", () => {
  const found = Object.entries(sources).flatMap(([file, source]) => {
    const code = [...nativeTexts, ...nativeWords, ...planWords].reduce(
      (rest, word) => rest.replaceAll(word, ""),
      source.replace(/\/\*.*?\*\/|(?<!:)\/\/.*?$/gms, ""),
    );
    return (code.match(/^.*\p{Script=Han}.*$/gmu) ?? []).map((line) => `${file}: ${line.trim()}`);
  });
  expect(found).toEqual([]);
});
