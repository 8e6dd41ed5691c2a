import { request } from "../../account/client";

export interface Member {
  userId: string;
  phone: string;
  role: "owner" | "member";
  /** The name that the team's owner has given this member, or null. */
  remark: string | null;
}

/** Returns functions that send requests about a team to the account service. */
export function teamService(workspaceId: string) {
  const path = `/api/team/workspaces/${encodeURIComponent(workspaceId)}`;
  const seatPath = (seatId: string) => `${path}/seats/${encodeURIComponent(seatId)}`;
  return {
    members: () =>
      request<{ members: Member[] }>("GET", `${path}/members`, {
        needs: { members: [{}] },
      }),
    invite: (phone: string) => request("POST", `${path}/members`, { body: { phone } }),
    setRemark: (userId: string, remark: string) =>
      request("PATCH", `${path}/members`, { body: { userId, remark } }),
    remove: (userId: string) => request("DELETE", `${path}/members`, { body: { userId } }),
    giveSeat: (seatId: string, userId: string) => request("PATCH", seatPath(seatId), { body: { userId } }),
    takeSeat: (seatId: string) => request("DELETE", seatPath(seatId)),
    rename: (name: string) => request("PATCH", path, { body: { name } }),
    leave: () => request("POST", `${path}/leave`),
    delete: (confirmName: string, forfeitPositiveBalance: boolean) =>
      request("DELETE", path, { body: { confirmName, forfeitPositiveBalance } }),
  };
}
