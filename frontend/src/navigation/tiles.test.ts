import { expect, test } from "vitest";
import { tilesFor } from "./entries";
import { arranged, movedToCommon, type Tile } from "./tiles";

const list = (names: string) => names.split(" ").filter(Boolean) as Tile[];
const layout = (common: string, other: string) => ({ common: list(common), other: list(other) });

test.each([
  ["nothing stored", null, layout("a b c", "d e f")],
  ["six common tiles", layout("f d b e a c", ""), layout("f d b e", "a c")],
  [
    "unknown and repeated tiles",
    { common: ["b", "b", "gone", 7], other: ["b", "f"] },
    layout("b a c", "f d e"),
  ],
])("%s", (_, stored, expected) => {
  const first = list("a b c");
  expect(arranged(stored, list("a b c d e f"), (tile) => first.includes(tile))).toEqual(expected);
});

test.each([
  ["apikeys", undefined, "a b c apikeys", "d x"],
  ["apikeys", 1, "a apikeys b c", "d x"],
  ["apikeys", -3, "apikeys a b c", "d x"],
  ["apikeys", 99, "a b c apikeys", "d x"],
  ["d", 0, "d a b c", "apikeys x"],
])("%s moved to position %s of a full side bar", (tile, position, common, other) => {
  expect(movedToCommon(layout("a b c d", "apikeys x"), tile as Tile, position)).toEqual(
    layout(common, other),
  );
});

test("only who can use a feature is offered it", () => {
  const nobody = { mayManageBilling: false, apiKeysAllowed: true, distributor: false, usesApp: false };
  const all = { mayManageBilling: true, apiKeysAllowed: true, distributor: true, usesApp: true };
  const some = tilesFor(nobody);
  expect(tilesFor(all).filter((tile) => !some.includes(tile))).toEqual(
    expect.arrayContaining(["localefix", "distributor", "apikeys"]),
  );
  expect(some).toContain("skills");
});
