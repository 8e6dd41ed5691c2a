import { request } from "../account/client";
import { workspaceOf, workspacesQuery } from "../account/overview";
import { reportFrom } from "../account/reporter";
import { openView, type ViewKey } from "../navigation";
import { queries } from "../queries";
import { deviceId } from "../session/device";
import { workspaceId } from "../session/session";
import { korvelService } from "./control";

/** For what is no view; those ask `useWorkspace`. */
export const mayManageBilling = () =>
  workspaceOf(workspaceId.get(), queries.getQueryData(workspacesQuery.queryKey)?.workspaces).mayManageBilling;

/** For who is no longer in the team that he works in. */
export async function leaveTeam() {
  workspaceId.set("personal");
  await korvelService.followWorkspace();
}

/** Works in another team, or in "personal", from now on. */
export async function switchWorkspace(id: string, view: ViewKey = "overview") {
  if (id === workspaceId.get() || (await openView(view)) !== "opened") return;
  workspaceId.set(id);
  try {
    await request("POST", "/api/workspace/active", { body: { workspaceId: id, deviceId: await deviceId() } });
  } catch (error) {
    // Requests name their workspace themselves: the switch holds on this computer all the same.
    reportFrom("workspace.switch")(error);
  }
  await queries.refetchQueries({ type: "active" });
  await korvelService.followWorkspace();
}
