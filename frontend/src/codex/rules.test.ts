import { expect, test } from "vitest";
import { foldersOf, targetOf, withFolder } from "./rules";

test.each<[string | null, boolean | null, boolean | null, string, boolean, boolean]>([
  ["app", false, true, "cli", true, true],
  ["app", null, true, "app", false, true],
  ["cli", true, false, "app", true, true],
  ["cli", false, false, "cli", false, true],
  ["auto", false, true, "cli", false, true],
  [null, true, true, "app", false, true],
  [null, false, false, "app", false, false],
])(
  "who prefers %s, with the application %s and the tool %s, uses %s",
  (preference, app, cli, ...expected) => {
    const { host, steppedAside, switchable } = targetOf(preference, { app, cli });
    expect([host, steppedAside, switchable]).toEqual(expected);
  },
);

test("folders are kept once, and the last one only while it is among them", () => {
  const stored = JSON.stringify({ directories: ["/a", "", "/b", "/a", 7], lastDirectory: "/c" });
  expect(foldersOf(stored)).toEqual({ directories: ["/a", "/b"], lastDirectory: null });
  expect(withFolder(foldersOf(stored), "/b")).toEqual({ directories: ["/a", "/b"], lastDirectory: "/b" });
  expect(foldersOf("{broken")).toEqual({ directories: [], lastDirectory: null });
});
