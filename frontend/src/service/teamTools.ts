import { reportFrom } from "../account/reporter";
import { call } from "../native";
import { queries } from "../queries";
import { serviceGate } from "../session/gate";
import { workspaceId } from "../session/session";

/**
 * Installs the tools that let Codex query the knowledge of the user's team. In the personal workspace,
 * removes these tools. Codex works without them too, so a failure is only reported.
 */
export async function syncTeamTools(apiKey: string | null) {
  const permit = serviceGate.captureForSession();
  try {
    if (workspaceId.get() === "personal") await permit.write(() => call("clear_hub_codex_tools"));
    else if (apiKey) await permit.write(() => call("sync_hub_codex_tools", { apiKey }));
    // Update the view of Codex's configuration, which also shows these tools.
    void queries.invalidateQueries({ queryKey: ["codexConfig"] });
  } catch (error) {
    reportFrom("hubTools.sync")(error);
  }
}
