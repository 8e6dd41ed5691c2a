import { queryOptions } from "@tanstack/react-query";
import { call } from "../../native";
import { queries } from "../../queries";

/** All that this view shows of Codex's configuration. */
export const snapshotQuery = queryOptions({
  queryKey: ["codexConfig", "snapshot"],
  queryFn: () => call("read_codex_config_snapshot"),
  refetchOnWindowFocus: "always",
});

/** The models that Codex offers with this configuration. */
export const modelsQuery = queryOptions({
  queryKey: ["codexConfig", "models"],
  queryFn: () => call("zelvo_codex_models", { codexThreadId: null }),
});

/** For changes of the configuration. Codex needs a while to tell its models: nobody waits for them. */
export const readAgain = () => {
  void queries.refetchQueries(modelsQuery);
  return queries.refetchQueries(snapshotQuery);
};
