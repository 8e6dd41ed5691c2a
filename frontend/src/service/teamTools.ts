import { report } from "../account/reporter";
import { call, exists } from "../native";
import { Cancelled, serviceGate } from "../session/gate";
import { workspaceId } from "../session/session";

declare module "../native" {
  interface PlannedCommands {
    sync_hub_codex_tools: { arguments: { apiKey: string }; result: object };
    clear_hub_codex_tools: { arguments: Record<never, never>; result: null };
  }
}

/**
 * Gives Codex the tools that ask a team's members, and takes them away in the personal workspace.
 * Codex works without them too: nothing waits for this, and a failure is only reported.
 */
export async function syncTeamTools(apiKey: string | null) {
  if (!exists("sync_hub_codex_tools")) return;
  const operation = serviceGate.capture();
  try {
    if (workspaceId.get() === "personal") await operation.write(() => call("clear_hub_codex_tools"));
    else if (apiKey) await operation.write(() => call("sync_hub_codex_tools", { apiKey }));
  } catch (error) {
    if (!(error instanceof Cancelled))
      report({ kind: "runtime", message: String(error), path: "hubTools.sync" });
  }
}
