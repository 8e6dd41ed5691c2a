import { request } from "../account/client";
import { workspaceOf, workspacesQuery } from "../account/overview";
import { reportFrom } from "../account/reporter";
import { openView, type ViewKey } from "../navigation";
import { queries } from "../queries";
import { deviceId } from "../session/device";
import { workspaceId } from "../session/session";
import { korvelService } from "./control";

/** Returns whether the user may manage payments. For code outside React; views use `useWorkspace`. */
export const mayManageBilling = () =>
  workspaceOf(workspaceId.get(), queries.getQueryData(workspacesQuery.queryKey)?.workspaces).mayManageBilling;

/** Returns to the personal workspace. For users who were removed from the selected team. */
export async function leaveTeam() {
  workspaceId.set("personal");
  await korvelService.followWorkspace();
}

/** Selects another team by its id, or the personal workspace by "personal". */
export async function switchWorkspace(id: string, view: ViewKey = "overview") {
  if (id === workspaceId.get() || (await openView(view)) !== "opened") return;
  workspaceId.set(id);
  try {
    await request("POST", "/api/workspace/active", { body: { workspaceId: id, deviceId: await deviceId() } });
  } catch (error) {
    // Only report a failure. This computer uses the new workspace anyway, because each request names its
    // workspace.
    reportFrom("workspace.switch")(error);
  }
  await queries.refetchQueries({ type: "active" });
  await korvelService.followWorkspace();
}
