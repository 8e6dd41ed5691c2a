import { queryOptions, useQuery } from "@tanstack/react-query";
import { listOf, parseJson } from "../json";
import { workspaceId } from "../session/session";
import { StoredText, useWatched } from "../watched";
import { ApiError, request } from "./client";

/**
 * A plan's limit for a period, such as a week, and how much of it has been used. Both are amounts of money.
 */
export interface QuotaWindow {
  usedFen: number;
  capFen: number;
}

/** Returns how much of a plan's limit is left, in whole percent, or null if the limit isn't known. */
export function percentLeft(window?: QuotaWindow): number | null {
  if (!window || window.capFen <= 0) return null;
  return Math.round(100 * Math.min(1, Math.max(0, 1 - window.usedFen / window.capFen)));
}

/** A plan, which users buy for a number of days. All amounts are in fen. */
export interface Plan {
  id: string;
  name: string;
  /** Plans of one tier differ only in how long they last. */
  tier?: string | null;
  scenario?: string | null;
  features?: string[] | null;
  periodDays: number;
  priceFen: number;
  cap5h: number;
  cap1w: number;
}

export interface Subscription {
  active: boolean;
  plan: Plan | null;
  expiresAt: string | null;
  isTrial: boolean;
  fiveHours?: QuotaWindow;
  week?: QuotaWindow;
  /** Usage beyond the plan's limits is paid from the balance. */
  allowOverflow?: boolean;
}

interface Used {
  tokens: number;
  costFen: number;
}

export interface ModelUsage extends Used {
  model: string;
  inputTokens: number;
  outputTokens: number;
  cacheCreationTokens: number;
  cacheReadTokens: number;
}

export interface UsageSummary {
  totalTokens: number;
  totalCostFen: number;
  series: (Used & { date: string })[];
  /** The account service sends hourly usage only for today. */
  hourly?: (Used & { hour: number; models: (Used & { model: string })[] })[];
  byModel: ModelUsage[];
}

/** The account service's answer about the selected workspace. */
export interface AccountOverview {
  account: {
    balance: { amountFen: number };
    /** The user resells Korvel. */
    distributor?: boolean;
    /** The service lets this workspace create API keys. */
    apiKeysAllowed?: boolean;
  };
  subscription: Subscription | null;
  /** Today's usage. */
  usage: UsageSummary | null;
}

export interface Workspace {
  id: string;
  name: string;
  role: "owner" | "member";
}

export const overviewQuery = (workspace: string) =>
  queryOptions({ queryKey: ["account", "overview", workspace], queryFn: readOverview, staleTime: 30_000 });

async function readOverview(): Promise<AccountOverview> {
  try {
    return await request<AccountOverview>("GET", "/api/account/overview", {
      needs: { account: { balance: { amountFen: 0 } }, "subscription?": { "plan?": { name: "" } } },
    });
  } catch (error) {
    if (!(error instanceof ApiError) || error.status !== 404) throw error;
  }
  // 404 means that the account service has no endpoint for the whole overview. So request each part
  // separately.
  const [account, subscription, usage] = await Promise.all([
    request<AccountOverview["account"]>("GET", "/api/account", { needs: { balance: { amountFen: 0 } } }),
    request<AccountOverview["subscription"]>("GET", "/api/subscription/status"),
    request<UsageSummary>("GET", "/api/usage/summary?range=today"),
  ]);
  return { account, subscription, usage };
}

export const usageQuery = (workspace: string, range: string) =>
  queryOptions({
    queryKey: ["usage-summary", workspace, range],
    queryFn: () =>
      request<UsageSummary>("GET", `/api/usage/summary?range=${encodeURIComponent(range)}`, {
        needs: { series: [{ date: "" }] },
      }),
    staleTime: 5 * 60_000,
  });

/**
 * The user's teams as the service last sent them, as JSON. Used until the service answers, and during
 * outages.
 */
const lastTeams = new StoredText("korvel.teams", "[]");

export const workspacesQuery = queryOptions({
  queryKey: ["team", "workspaces"],
  queryFn: readWorkspaces,
  staleTime: 60_000,
});

async function readWorkspaces() {
  const answer = await request<{ workspaces: Workspace[]; activeWorkspaceId: string | null }>(
    "GET",
    "/api/team/workspaces",
    { needs: { workspaces: [{ id: "", name: "" }] } },
  );
  lastTeams.set(JSON.stringify(answer.workspaces));
  return answer;
}

export const useOverview = () => useQuery(overviewQuery(useWatched(workspaceId)));

export function useWorkspace() {
  const selected = useWatched(workspaceId);
  return workspaceOf(selected, useQuery(workspacesQuery).data?.workspaces);
}

export function workspaceOf(selected: string, teams?: Workspace[]) {
  const personal = selected === "personal";
  const known = teams ?? (listOf(parseJson(lastTeams.get())) as Workspace[]);
  /** The selected team. Null in the personal workspace. */
  const team = known.find(({ id }) => id === selected) ?? null;
  return {
    team,
    personal,
    mayManageBilling: personal || team?.role === "owner",
    /** The user is no longer in the selected team. */
    gone: !personal && teams !== undefined && !team,
  };
}
