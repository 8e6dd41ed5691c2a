import type { ComponentType } from "react";
import type { ViewKey, ViewProps } from "../navigation";

const folders = import.meta.glob<ComponentType<ViewProps>>("../views/*/View.{ts,tsx}", {
  eager: true,
  import: "default",
});

/** What each folder of `src/views` shows, by the folder's name. */
export const views: Partial<Record<ViewKey, ComponentType<ViewProps>>> = Object.fromEntries(
  Object.entries(folders).map(([path, View]) => [path.split("/").at(-2), View]),
);
