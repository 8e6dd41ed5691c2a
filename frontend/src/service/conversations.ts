import { useQuery } from "@tanstack/react-query";
import { call } from "../native";
import { StoredText, useWatched } from "../watched";
import { korvelService } from "./control";

/** Codex lists only the conversations of the service that it works with. These are the others. */
export function useEarlierConversations() {
  const isOn = useWatched(korvelService.state).phase === "active";
  return useQuery({
    queryKey: ["codex-legacy-threads", isOn],
    queryFn: () => call("codex_legacy_thread_count"),
    // While the service is off, they are all where Codex finds them.
    enabled: isOn,
  });
}

/** "yes" once the user has seen where they can be taken over. */
export const earlierConversationsSeen = new StoredText("korvel.earlierConversationsSeen", "");

/** How many of Korvel's time Codex doesn't list yet, now that the service is off. */
export function useConversationsLeft(): number {
  const isOff = useWatched(korvelService.state).phase === "stopped";
  const { data } = useQuery({
    queryKey: ["codex-threads-left", isOff],
    queryFn: () => call("codex_threads_left"),
    enabled: isOff,
    refetchInterval: ({ state }) => (state.data ? 3_000 : false),
  });
  return data ?? 0;
}
