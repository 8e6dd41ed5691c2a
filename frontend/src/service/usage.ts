import { useQuery } from "@tanstack/react-query";
import { call, on } from "../native";
import { queries } from "../queries";
import { runWhile } from "../watched";

/** The requests and tokens of each day, as the proxy on this computer has counted them. */
export const useRollups = () =>
  useQuery({
    queryKey: ["proxy-usage-rollups"],
    queryFn: () => call("read_proxy_usage_rollups"),
    staleTime: 30_000,
    refetchInterval: 60_000,
    refetchOnWindowFocus: true,
  });

const countedAfterMs = 1_000;
const apartMs = 5_000;

/** Reloads the usage figures after Codex's requests have ended, until the returned function is called. */
export function followUsage(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastAt = 0;
  const read = () => {
    timer = undefined;
    lastAt = Date.now();
    for (const queryKey of [["account", "overview"], ["usage-summary"], ["proxy-usage-rollups"]])
      void queries.invalidateQueries({ queryKey });
  };
  // To save work, don't listen while the page is hidden: each of Codex's requests causes several events.
  const stop = runWhile(
    () => document.visibilityState === "visible",
    (changed) => {
      document.addEventListener("visibilitychange", changed);
      return () => document.removeEventListener("visibilitychange", changed);
    },
    () =>
      on("codex-proxy-event", ({ kind }) => {
        if (["start", "phase", "progress"].includes(kind)) return;
        timer ??= setTimeout(read, Math.max(countedAfterMs, lastAt + apartMs - Date.now()));
      }),
  );
  return () => {
    clearTimeout(timer);
    stop();
  };
}
