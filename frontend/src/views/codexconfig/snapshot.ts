import { queryOptions } from "@tanstack/react-query";
import { call } from "../../native";
import { queries } from "../../queries";

/** All that this view shows of Codex's configuration. */
export const snapshotQuery = queryOptions({
  queryKey: ["codexConfig", "snapshot"],
  queryFn: () => call("read_codex_config_snapshot"),
  refetchOnWindowFocus: "always",
});

export const readAgain = () => queries.refetchQueries(snapshotQuery);
