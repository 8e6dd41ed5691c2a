import { reportFrom } from "../account/reporter";
import { call } from "../native";
import { serviceGate } from "../session/gate";
import { workspaceId } from "../session/session";

/**
 * Gives Codex the tools for asking the members of the user's team, or removes them in the personal workspace.
 * Codex works without them too, so a failure is only reported.
 */
export async function syncTeamTools(apiKey: string | null) {
  const permit = serviceGate.captureForSession();
  try {
    if (workspaceId.get() === "personal") await permit.write(() => call("clear_hub_codex_tools"));
    else if (apiKey) await permit.write(() => call("sync_hub_codex_tools", { apiKey }));
  } catch (error) {
    reportFrom("hubTools.sync")(error);
  }
}
