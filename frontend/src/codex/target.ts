import { queryOptions, useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { call } from "../native";
import { StoredText, useWatched } from "../watched";
import { codexAppQuery } from "./restart";
import { targetOf } from "./rules";

/** The Codex that the user prefers: "app", "cli", or "auto" for the one that is installed. */
export const codexPreference = new StoredText("korvel.codexHost", "auto");

/**
 * Whether Codex's command-line tool is installed. Read again when the window gets the focus, because the user
 * may have installed or removed the tool in a terminal.
 */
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
  /** The Codex that the user works with. Null until both queries have answered. */
  const codex = app && cli && (target.host === "cli" ? cli : app);
  return { codex, ...target };
}

/** Tells the native side which Codex the user works with. */
export function useCodexHost() {
  const { host } = useCodex();
  useEffect(() => {
    call("set_codex_host", { host }).catch(() => {
      // Ignore failures: the native side then uses its default.
    });
  }, [host]);
}
