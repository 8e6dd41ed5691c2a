import { queryOptions } from "@tanstack/react-query";
import { call } from "../../native";
import type { CodexConfigSnapshot } from "../../native/contract";
import { textOf } from "../../problem";
import { queries } from "../../queries";

export interface Snapshot extends CodexConfigSnapshot {
  /** Where "config.toml" breaks the rules of its language, and how: "第 3 行第 5 个字符：…" */
  fault?: string;
}

/** All that this view shows of Codex's configuration. */
export const snapshotQuery = queryOptions({
  queryKey: ["codexConfig", "snapshot"],
  queryFn: async (): Promise<Snapshot> => {
    const snapshot = await call("read_codex_config_snapshot");
    return snapshot.digest.parsed ? snapshot : { ...snapshot, fault: await findFault() };
  },
  refetchOnWindowFocus: "always",
});

/** The snapshot names it only where Korvel has written the file before; who reads the projects is always told. */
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

/** For changes of the configuration. Codex needs a while to tell its models: nobody waits for them. */
export const readAgain = () => {
  void queries.refetchQueries(modelsQuery);
  return queries.refetchQueries(snapshotQuery);
};
