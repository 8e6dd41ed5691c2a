import { type ComponentType, lazy } from "react";
import type { ViewKey } from "../app/navigation";
import { ApiKeys } from "./apikeys/View";
import { Connection } from "./connection/View";
import { CodexConfig } from "./codexconfig/View";
import { ContextWindow } from "./contextwindow/View";
import { CustomRelay } from "./customrelay/View";
import { Distributor } from "./distributor/View";
import { Lab } from "./lab/View";
import { Overview } from "./overview/View";
import { Settings } from "./settings/View";
import { Team } from "./team/View";

export interface ViewProps {
  /** What to show inside the view: a tab, a section, a team's id. */
  target: string | null;
}

/**
 * The views that exist; navigation offers no others. Large ones that few users open each day are loaded
 * when needed, `lazy(() => import("./usage/Usage"))`: their chunk is named after the module.
 */
export const views: Partial<Record<ViewKey, ComponentType<ViewProps>>> = {
  overview: Overview,
  usage: lazy(() => import("./usage/Usage")),
  connection: Connection,
  lab: Lab,
  settings: Settings,
  team: Team,
  codexconfig: CodexConfig,
  customrelay: CustomRelay,
  contextwindow: ContextWindow,
  apikeys: ApiKeys,
  distributor: Distributor,
};
