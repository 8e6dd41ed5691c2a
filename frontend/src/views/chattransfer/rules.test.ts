import { expect, test } from "vitest";
import type { ArchiveItem, ProjectGroup, TransferThread } from "../../native/contract";
import { fittingView, freedSize, memoryLine, shownGroups } from "./archives";
import { minutesLeft, threadGroups, transferSize } from "./rules";

const MiB = 1024 ** 2;

test.each([
  [0, "0 B", "0 B"],
  [1025, "2 KB", "1 KB"],
  [1.26 * MiB, "1.3 MB", "1 MB"],
  [1.5 * 1024 * MiB, "1.50 GB", "1.50 GB"],
])("%d bytes to send are %s, to free %s", (bytes, sent, freed) => {
  expect(transferSize(bytes)).toBe(sent);
  expect(freedSize(bytes)).toBe(freed);
});

test("a code is valid for whole minutes, at least one", () => {
  expect([61_000, 60_000, 10_000].map((left) => minutesLeft(left, 0))).toEqual([2, 1, 1]);
});

test("threads stand in the order of Codex's projects, then the newest first", () => {
  const thread = (id: string, groupCwd: string | null, projectOrder: number | null, recencyAt: number) =>
    ({ id, title: id, preview: "", bytes: 1, groupCwd, projectOrder, recencyAt }) as TransferThread;
  const threads = [
    thread("loose", null, null, 9),
    thread("old", "/b", 1, 1),
    thread("new", "/b", 1, 5),
    thread("first", "/a", 0, 2),
    thread("folder", "/c", null, 10),
  ];
  const ids = (search: string) =>
    threadGroups(threads, search).map(({ threads }) => threads.map(({ id }) => id));
  expect(ids("")).toEqual([["first"], ["new", "old"], ["folder"], ["loose"]]);
  expect(ids(" OL")).toEqual([["old"], ["folder"]]);
});

const item = (id: string, title: string, bytes: number, memory: ArchiveItem["memory"]) =>
  ({ id, title, bytes, memory, lastActiveMs: bytes % 7 }) as ArchiveItem;
const group = (cwd: string, projectName: string | null, sessions: ArchiveItem[]) =>
  ({
    cwd,
    displayCwd: cwd,
    projectName,
    kind: projectName ? "project" : "folder",
    sessions,
    totalBytes: 9,
  }) as ProjectGroup;

test("a search keeps a project that it names whole, and of others what fits", () => {
  const projects = [
    group("/a", "Shop", [item("1", "one", 1, "merged"), item("2", "two", 2, "merged")]),
    group("/b", null, [item("3", "shop again", 3, "merged"), item("4", "four", 4, "merged")]),
  ];
  const shown = (search: string, filter = "") =>
    shownGroups(projects, { search, filter, sorting: "size" }).map(({ sessions, totalBytes }) => [
      sessions.map(({ id }) => id).join(),
      totalBytes,
    ]);
  expect(shown("SHOP ")).toEqual([
    ["1,2", 9],
    ["3", 3],
  ]);
  expect(shown("", "k:folder")).toEqual([["3,4", 9]]);
  expect(shown("", "p:/a")).toEqual([["1,2", 9]]);

  const filterAfter = (filter: string) =>
    fittingView({ search: "", sorting: "size", filter }, projects).filter;
  expect(["p:/a", "p:/deleted", "k:temporary"].map(filterAfter)).toEqual(["p:/a", "", "k:temporary"]);
});

test.each<[ArchiveItem["memory"][], string]>([
  [["merged", "pending", "unknown"], "尚未并入"],
  [["merged", "unknown"], "暂时无法确认"],
  [["not_extracted"], "尚未提取记忆"],
  [["merged", "not_extracted"], "其中 1 条已并入"],
  [["merged"], "这些内容已并入"],
])("deleting %j is told as %s", (states, text) => {
  expect(memoryLine(states.map((state) => item("1", "", 1, state))).text).toContain(text);
});
