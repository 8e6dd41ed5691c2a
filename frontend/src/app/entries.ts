import {
  BookOpen,
  Boxes,
  ChartNoAxesColumn,
  CreditCard,
  Grid2x2,
  KeyRound,
  Languages,
  LayoutDashboard,
  MessagesSquare,
  PanelsTopLeft,
  Route,
  Scaling,
  Store,
  Terminal,
} from "lucide-react";
import { deployment } from "../deployment";
import type { Text } from "../i18n";
import { opener } from "../shell";
import { openView, type ViewKey } from "./navigation";
import type { Tile } from "./tiles";

/** How a view appears in the side bar and in the directory of features. */
export const entries = {
  overview: { name: "nav.overview", Icon: LayoutDashboard },
  billing: { name: "nav.billing", Icon: CreditCard },
  usage: { name: "nav.usage", Icon: ChartNoAxesColumn },
  lab: { name: "nav.lab", Icon: Grid2x2 },
  tutorial: { name: "tile.tutorial", Icon: BookOpen },
  skills: { name: "tile.skills", Icon: Boxes },
  localefix: { name: "tile.localefix", Icon: Languages },
  customrelay: { name: "nav.customRelay", Icon: Route },
  chattransfer: { name: "tile.chattransfer", Icon: MessagesSquare },
  contextwindow: { name: "tile.contextwindow", Icon: Scaling },
  distributor: { name: "tile.distributor", Icon: Store },
  apikeys: { name: "tile.apikeys", Icon: KeyRound },
  automation: { name: "tile.automation", Icon: Terminal },
  workbuddy: { name: "tile.workbuddy", Icon: PanelsTopLeft },
} satisfies Partial<Record<ViewKey | Tile, { name: Text; Icon: typeof BookOpen }>>;

/** The tutorials are pages of the website; every other tile is a view. */
export const openTile = (tile: Tile) =>
  tile === "tutorial" ? opener.openUrl(`${deployment.website}/tutorials`) : openView(tile);
