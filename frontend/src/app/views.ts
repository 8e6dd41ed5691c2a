import type { ComponentType } from "react";
import type { ViewKey, ViewProps } from "../navigation";

const folders = import.meta.glob<ComponentType<ViewProps>>("../views/*/View.{ts,tsx}", {
  eager: true,
  import: "default",
});

/** The views, by the names of their folders in `src/views`. */
export const views: Partial<Record<ViewKey, ComponentType<ViewProps>>> = Object.fromEntries(
  Object.entries(folders).map(([path, View]) => [path.split("/").at(-2), View]),
);
