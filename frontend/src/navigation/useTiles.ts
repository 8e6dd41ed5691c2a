import { useQuery } from "@tanstack/react-query";
import { useMemo } from "react";
import { useOverview, useWorkspace } from "../account/overview";
import { codexAppQuery } from "../codex/restart";
import { useCodex } from "../codex/target";
import { parseJson } from "../json";
import { session, workspaceId } from "../session/session";
import { StoredText, useWatched } from "../watched";
import { isCommonAtFirst, tilesFor } from "./entries";
import { arranged, type Layout, layoutKey } from "./tiles";

/** Returns the user's arrangement of the feature tiles, and a function that changes it. */
export function useTiles(): [Layout, (layout: Layout) => void] {
  const { current } = useWatched(session);
  const workspace = useWatched(workspaceId);
  const { mayManageBilling } = useWorkspace();
  const account = useOverview().data?.account;
  const distributor = account?.distributor ?? false;

  const key = layoutKey(current?.user.id ?? "", workspace, distributor);
  const { host, codex } = useCodex();
  const app = useQuery(codexAppQuery).data;
  const stored = useMemo(() => new StoredText(key, "null"), [key]);
  const shown = tilesFor({
    mayManageBilling,
    distributor,
    // True until the account is loaded. Otherwise, the tile for API keys would vanish from the side bar for a
    // moment.
    apiKeysAllowed: account ? (account.apiKeysAllowed ?? false) : true,
    // False until Korvel has found out which Codex is installed. Otherwise, a tile that needs the ChatGPT
    // application could appear for a moment and vanish again.
    usesApp: host === "app" && codex !== null && Boolean(app?.installed || app?.supported),
  });
  return [
    arranged(parseJson(useWatched(stored)), shown, isCommonAtFirst),
    (layout) => stored.set(JSON.stringify(layout)),
  ];
}
