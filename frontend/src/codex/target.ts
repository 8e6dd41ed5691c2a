import { queryOptions, useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { call } from "../native";
import { StoredText, useWatched } from "../watched";
import { codexAppQuery } from "./restart";
import { targetOf } from "./rules";

/** "app", "cli", or "auto": what is installed decides. */
export const codexPreference = new StoredText("korvel.codexHost", "auto");

/** The command-line tool. It may be installed or removed in any terminal. */
export const codexCliQuery = queryOptions({
  queryKey: ["codex-cli"],
  queryFn: () => call("codex_cli_status"),
  refetchOnWindowFocus: "always",
});

export function useCodex() {
  const app = useQuery(codexAppQuery).data ?? null;
  const cli = useQuery(codexCliQuery).data ?? null;
  const target = targetOf(useWatched(codexPreference), {
    app: app && app.installed,
    cli: cli && cli.installed,
  });
  /** What the user works with; null until both are known. */
  const codex = app && cli && (target.host === "cli" ? cli : app);
  return { codex, ...target };
}

/** Lets the native side look in the right place for Codex. */
export function useCodexHost() {
  const { host } = useCodex();
  useEffect(() => {
    call("set_codex_host", { host }).catch(() => {
      // It then goes by its own default.
    });
  }, [host]);
}
