import { queryOptions, useQuery } from "@tanstack/react-query";
import { call } from "../native";
import type { ModelWindow, WindowConfig } from "../native/contract";
import { readDefaultModels } from "./defaultModels";

/** How much Codex's models may keep in mind, as the user wants it. */
export const windowSettingQuery = queryOptions({
  queryKey: ["contextWindow", "setting"],
  queryFn: () => call("read_context_window_setting"),
});

/** What the models can do by themselves. */
export const modelWindowsQuery = queryOptions({
  queryKey: ["contextWindow", "models"],
  queryFn: async () => call("read_codex_model_windows", { menuModels: await readDefaultModels() }),
});

/** What a model gets: never less than it has by itself, never more than it can take. */
export function effectiveWindow({ mode, global, perModel }: WindowConfig, model: ModelWindow): number {
  const wanted = mode === "global" ? global : perModel[model.slug];
  return Math.min(Math.max(wanted ?? 0, model.defaultWindow), model.maxWindow);
}

export const isChanged = ({ mode, global, perModel }: WindowConfig) =>
  mode === "global" ? global !== null : Object.keys(perModel).length > 0;

/** The largest window that a changed setting gives a model; null while nothing is changed. */
export function useWindowPeak() {
  const setting = useQuery(windowSettingQuery).data;
  const changed = setting !== undefined && isChanged(setting);
  const models = useQuery({ ...modelWindowsQuery, enabled: changed }).data?.models;
  if (!changed || !models?.length) return null;
  const tokens = Math.max(...models.map((model) => effectiveWindow(setting, model)));
  const { mode, billingThreshold: threshold } = setting;
  return { tokens, mode, threshold, over: tokens > threshold };
}
