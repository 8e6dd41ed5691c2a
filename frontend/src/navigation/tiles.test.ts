import { expect, test } from "vitest";
import { arranged, movedToCommon, shownTiles, type Tile, tiles } from "./tiles";

const layout = (common: string, other: string) => ({
  common: common.split(" ").filter(Boolean) as Tile[],
  other: other.split(" ").filter(Boolean) as Tile[],
});

test.each([
  [
    "nothing stored",
    null,
    layout(
      "tutorial skills localefix customrelay",
      "chattransfer contextwindow distributor apikeys automation workbuddy",
    ),
  ],
  [
    "six common tiles",
    layout(
      "workbuddy apikeys skills automation tutorial contextwindow",
      "distributor chattransfer localefix customrelay",
    ),
    layout(
      "workbuddy apikeys skills automation",
      "tutorial contextwindow distributor chattransfer localefix customrelay",
    ),
  ],
  [
    "unknown and repeated tiles",
    { common: ["skills", "skills", "gone", 7], other: ["skills", "workbuddy"] },
    layout(
      "skills tutorial localefix customrelay",
      "workbuddy chattransfer contextwindow distributor apikeys automation",
    ),
  ],
])("%s", (_, stored, expected) => {
  expect(arranged(stored, tiles)).toEqual(expected);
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

test("tiles that are not for this user are hidden", () => {
  const facts = { mayManageBilling: false, apiKeysAllowed: true, distributor: false, usesCommandLine: true };
  expect(tiles.filter((tile) => !shownTiles(facts).includes(tile))).toEqual([
    "localefix",
    "distributor",
    "apikeys",
  ]);
});
