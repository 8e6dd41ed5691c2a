import { expect, test } from "vitest";
import type { SkillState } from "../../native/contract";
import { sampleSkill } from "./samples";
import { changed, mayRemove, noFilters, offerOf, pagesOf, publisherLine, totalText } from "./rules";

test.each([
  ["not_installed", true, "install"],
  ["update_available", true, "update"],
  ["current", true, null],
  ["modified", true, null],
  ["path_conflict", true, null],
  ["local", true, null],
  ["local", false, null],
  [undefined, false, "incomplete"],
] as [SkillState | undefined, boolean, string | null][])(
  "%s, installable %s: %s",
  (state, installable, offer) => {
    expect(offerOf({ skill: { ...sampleSkill, installable }, state })).toBe(offer);
  },
);

test("only what Korvel installed and what is there can be removed", () => {
  const install = { managed: true } as never;
  expect(mayRemove({ skill: sampleSkill, state: "modified", install })).toBe(true);
  expect(mayRemove({ skill: sampleSkill, state: "path_conflict", install })).toBe(false);
  expect(mayRemove({ skill: sampleSkill, state: "local" })).toBe(false);
});

test("a change leads to the first page, and paid skills out of the curated lists", () => {
  const filters = { ...noFilters, sort: "rank", page: 7 } as const;
  expect(changed(filters, { category: "pay-skill" })).toMatchObject({ sort: "score", page: 1 });
  expect(changed(filters, { category: "data" })).toMatchObject({ sort: "rank", page: 1 });
  expect(changed(filters, { page: 8 }).page).toBe(8);
});

test("numbers and names as people read them", () => {
  expect([0, 999, 1_000, 23_456].map(totalText)).toEqual(["0", "999", "1.0 千", "2.3 万"]);
  expect([0, 20, 41].map(pagesOf)).toEqual([1, 1, 3]);
  expect(publisherLine({ ...sampleSkill, publisherHandle: "", publisherName: "" })).toBe(sampleSkill.id);
});
