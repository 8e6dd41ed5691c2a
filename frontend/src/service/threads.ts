import { useQuery } from "@tanstack/react-query";
import { call } from "../native";
import { StoredText, useWatched } from "../watched";
import { korvelService } from "./control";

/**
 * Returns how many threads Codex doesn't list while the service is on, because they belong to other
 * providers.
 */
export function useEarlierThreads() {
  const isOn = useWatched(korvelService.state).phase === "active";
  return useQuery({
    queryKey: ["codex-legacy-threads", isOn],
    queryFn: () => call("codex_legacy_thread_count"),
    // Don't count while the service is off, because Codex then lists these threads.
    enabled: isOn,
  });
}

/** "yes" once the user has seen the button that makes Codex list the threads of other providers. */
export const earlierThreadsSeen = new StoredText("korvel.earlierConversationsSeen", "");

/**
 * Returns how many threads Codex doesn't list after the service was switched off, because they still belong
 * to Korvel's provider. Korvel moves these threads to the provider that Codex uses now, as soon as they are
 * no longer open in Codex.
 */
export function useThreadsLeft(): number {
  const isOff = useWatched(korvelService.state).phase === "stopped";
  const { data } = useQuery({
    queryKey: ["codex-threads-left", isOff],
    queryFn: () => call("codex_threads_left"),
    enabled: isOff,
    refetchInterval: ({ state }) => (state.data ? 3_000 : false),
  });
  return data ?? 0;
}
