import { BookOpen, type LucideIcon } from "lucide-react";
import { deployment } from "../deployment";
import type { PlainText } from "../i18n";
import { openAddress } from "../desktop/openAddress";
import { openView } from ".";
import type { Tile } from "./tiles";

/** What decides on the features that a user is offered. */
interface Facts {
  /** A personal workspace, or a team that the user owns. */
  mayManageBilling: boolean;
  apiKeysAllowed: boolean;
  distributor: boolean;
  /** The ChatGPT application, which is here or can be installed. */
  usesApp: boolean;
}

/** How a view appears in the side bar and in the directory of features: the default export of its `entry.ts`. */
export interface Entry {
  name: PlainText;
  Icon: LucideIcon;
  /** What it is good for, in the directory. Only the main entries have none. */
  about?: PlainText;
  /** Its place in the directory until the user arranges it; the last when there is none. */
  place?: number;
  /** It is in the side bar until then. */
  common?: boolean;
  /** Absent: everybody. */
  isFor?: (user: Facts) => boolean;
}

const folders = import.meta.glob<Entry>("../views/*/entry.ts", { eager: true, import: "default" });

/** Of the views that exist; no others are offered. */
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

/** The features beside the main entries. The user keeps up to four of them in the side bar. */
export const tilesFor = (user: Facts) => tiles.filter((tile) => entries[tile]!.isFor?.(user) ?? true);
export const isCommonAtFirst = (tile: Tile) => entries[tile]!.common ?? false;

/** The tutorials are pages of the website; every other tile is a view. */
export const openTile = (tile: Tile) =>
  tile === "tutorial" ? openAddress(`${deployment.website}/tutorials`) : openView(tile);
