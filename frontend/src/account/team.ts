import { queryOptions } from "@tanstack/react-query";
import { request } from "./client";
import type { Plan } from "./overview";

/** A paid place in a team. One member at a time can use it. */
export interface Seat {
  id: string;
  status: string;
  expiresAt: string;
  assignedUserId: string | null;
  plan: Plan | null;
}

export interface TeamBilling {
  seats: Seat[];
  balance: { amountFen: number };
}

export const teamBillingQuery = (team: string) =>
  queryOptions({
    queryKey: ["team", team, "billing"],
    queryFn: () =>
      request<TeamBilling>("GET", `/api/team/workspaces/${encodeURIComponent(team)}/billing`, {
        needs: { seats: [{}], balance: { amountFen: 0 } },
      }),
    staleTime: 30_000,
    refetchOnWindowFocus: true,
  });

export const isActive = ({ status, expiresAt }: Seat, now = Date.now()) =>
  status === "active" && Date.parse(expiresAt) > now;
