import { BookOpen, type LucideIcon } from "lucide-react";
import { deployment } from "../deployment";
import type { PlainText } from "../i18n";
import { openAddress } from "../desktop/openAddress";
import { openView } from ".";
import type { Tile } from "./tiles";

/** The facts about a user that decide which features the page offers. */
interface Facts {
  /** The user is in the personal workspace, or owns the selected team. */
  mayManageBilling: boolean;
  apiKeysAllowed: boolean;
  distributor: boolean;
  /** The user works with the ChatGPT application, which is installed or can be installed here. */
  usesApp: boolean;
}

/** How a view appears in the side bar and in the directory of features: the default export of its `entry.ts`. */
export interface Entry {
  name: PlainText;
  Icon: LucideIcon;
  /**
   * The description in the directory of features. The side bar's fixed entries have no description, and
   * aren't listed in the directory.
   */
  about?: PlainText;
  /** The position in the directory until the user rearranges it. Entries without one come last. */
  place?: number;
  /** Whether the entry is in the side bar until the user rearranges it. */
  common?: boolean;
  /** Returns whether to offer the view to this user. Without this function, everybody gets it. */
  isFor?: (user: Facts) => boolean;
}

const folders = import.meta.glob<Entry>("../views/*/entry.ts", { eager: true, import: "default" });

/** The entries of all features, by their keys. A view without an `entry.ts` isn't offered. */
export const entries: Partial<Record<Tile, Entry>> = {
  tutorial: {
    name: "tile.tutorial",
    about: "tile.tutorial.about",
    Icon: BookOpen,
    place: 1,
    common: true,
  },
  ...Object.fromEntries(Object.entries(folders).map(([path, entry]) => [path.split("/").at(-2), entry])),
};

const placeOf = (tile: Tile) => entries[tile]!.place ?? Infinity;
const tiles = (Object.keys(entries) as Tile[])
  .filter((tile) => entries[tile]!.about)
  .sort((a, b) => (placeOf(a) < placeOf(b) ? -1 : 1));

/** Returns the features that this user can have in the side bar or in the directory of features. */
export const tilesFor = (user: Facts) => tiles.filter((tile) => entries[tile]!.isFor?.(user) ?? true);
export const isCommonAtFirst = (tile: Tile) => entries[tile]!.common ?? false;

/** Opens a feature. The tutorials are pages of the website; every other feature is a view. */
export const openTile = (tile: Tile) =>
  tile === "tutorial" ? openAddress(`${deployment.website}/tutorials`) : openView(tile);
