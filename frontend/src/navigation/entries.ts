import { BookOpen, type LucideIcon } from "lucide-react";
import { deployment } from "../deployment";
import type { PlainText } from "../i18n";
import { openAddress } from "../desktop/openAddress";
import { openView, type ViewKey } from ".";
import type { Tile } from "./tiles";

/** How a view appears in the side bar and in the directory of features: the default export of its `entry.ts`. */
export interface Entry {
  name: PlainText;
  /** What it is good for, in the directory. */
  about?: PlainText;
  Icon: LucideIcon;
}

const folders = import.meta.glob<Entry>("../views/*/entry.ts", { eager: true, import: "default" });

/** Of the views that exist; no others are offered. */
export const entries: Partial<Record<ViewKey | Tile, Entry>> = {
  tutorial: { name: "tile.tutorial", about: "tile.tutorial.about", Icon: BookOpen },
  ...Object.fromEntries(Object.entries(folders).map(([path, entry]) => [path.split("/").at(-2), entry])),
};

/** The tutorials are pages of the website; every other tile is a view. */
export const openTile = (tile: Tile) =>
  tile === "tutorial" ? openAddress(`${deployment.website}/tutorials`) : openView(tile);
