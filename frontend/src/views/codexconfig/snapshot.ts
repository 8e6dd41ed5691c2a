import { queryOptions } from "@tanstack/react-query";
import { call } from "../../native";
import type { CodexConfigSnapshot } from "../../native/contract";
import { textOf } from "../../problem";
import { queries } from "../../queries";

export interface Snapshot extends CodexConfigSnapshot {
  /** The syntax error in "config.toml" and its place: "第 3 行第 5 个字符：…" */
  fault?: string;
}

/** Everything that this view shows of Codex's configuration. */
export const snapshotQuery = queryOptions({
  queryKey: ["codexConfig", "snapshot"],
  queryFn: async (): Promise<Snapshot> => {
    const snapshot = await call("read_codex_config_snapshot");
    return snapshot.digest.parsed ? snapshot : { ...snapshot, fault: await findFault() };
  },
  refetchOnWindowFocus: "always",
});

/**
 * Returns the syntax error in "config.toml", which the snapshot may lack. The command that lists Codex's
 * projects reads that file too, and its error message contains the syntax error.
 */
const findFault = () =>
  call("list_codex_projects").then(
    () => undefined,
    (error) => /: (.*)/.exec(textOf(error))?.[1],
  );

/** The models that Codex offers with this configuration. */
export const modelsQuery = queryOptions({
  queryKey: ["codexConfig", "models"],
  queryFn: () => call("zelvo_codex_models", { codexThreadId: null }),
});

/** Reads everything again after a change. Doesn't wait for the models, which take Codex a while. */
export const readAgain = () => {
  void queries.refetchQueries(modelsQuery);
  return queries.refetchQueries(snapshotQuery);
};
