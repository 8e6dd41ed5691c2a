import { queryOptions, useQuery } from "@tanstack/react-query";
import { call } from "../native";
import type { ModelWindow, WindowConfig } from "../native/contract";
import { readDefaultModels } from "./defaultModels";

/** The user's setting for the context windows of Codex's models. */
export const windowSettingQuery = queryOptions({
  queryKey: ["contextWindow", "setting"],
  queryFn: () => call("read_context_window_setting"),
});

/** The default and the largest possible context window of each model. */
export const modelWindowsQuery = queryOptions({
  queryKey: ["contextWindow", "models"],
  queryFn: async () => call("read_codex_model_windows", { menuModels: await readDefaultModels() }),
});

/** Returns a model's context window with this setting: at least the model's default, at most its maximum. */
export function effectiveWindow({ mode, global, perModel }: WindowConfig, model: ModelWindow): number {
  const wanted = mode === "global" ? global : perModel[model.slug];
  return Math.min(Math.max(wanted ?? 0, model.defaultWindow), model.maxWindow);
}

export const isChanged = ({ mode, global, perModel }: WindowConfig) =>
  mode === "global" ? global !== null : Object.keys(perModel).length > 0;

/** Returns the largest context window of all models, or null if the user hasn't changed the setting. */
export function useWindowPeak() {
  const setting = useQuery(windowSettingQuery).data;
  const changed = setting !== undefined && isChanged(setting);
  const models = useQuery({ ...modelWindowsQuery, enabled: changed }).data?.models;
  if (!changed || !models?.length) return null;
  const tokens = Math.max(...models.map((model) => effectiveWindow(setting, model)));
  const { mode, billingThreshold: threshold } = setting;
  return { tokens, mode, threshold, over: tokens > threshold };
}
