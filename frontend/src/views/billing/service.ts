import { queryOptions } from "@tanstack/react-query";
import { request } from "../../account/client";
import type { Plan } from "../../account/overview";
import { openAddress } from "../../desktop/openAddress";
import { t } from "../../i18n";
import { Problem } from "../../problem";

/** An order that is placed, and waits for its payment in the browser. */
export interface Purchase {
  orderId: string;
  payUrl: string;
  amountFen: number;
}

export interface SeatPurchase extends Purchase {
  targetExpiresAt?: string | null;
  bonusFen?: number | null;
}

interface Order {
  orderId: string;
  status: "pending" | "paid" | "expired";
  /** Set if the money arrived, but the purchase couldn't be delivered. */
  exceptionState?: string | null;
  amountFen: number;
}

/** Places an order and opens the page where it is paid. */
export async function buy<Answer extends Purchase = Purchase>(path: string, body: object): Promise<Answer> {
  const purchase = await request<Answer>("POST", path, { body });
  openPayment(purchase.payUrl);
  return purchase;
}

export function openPayment(url: unknown) {
  if (typeof url !== "string" || !/^https?:\/\//.test(url)) throw new Problem(t("recharge.payUnavailable"));
  void openAddress(url);
}

export const orderPath = (id: string) => `/api/billing/order/${encodeURIComponent(id)}`;

/** Reads the state of an order repeatedly, until it is paid or has expired. */
export const orderQuery = (id: string) =>
  queryOptions({
    queryKey: ["order", id],
    queryFn: () => request<Order>("GET", orderPath(id)),
    refetchInterval: ({ state }) => (state.data && state.data.status !== "pending" ? false : 1500),
  });

export const plansQuery = queryOptions({
  queryKey: ["subscription-plans"],
  queryFn: async () => {
    const needs = { plans: [{ name: "", "tier?": "", "scenario?": "", "features?": [""] }] };
    return (await request<{ plans: Plan[] }>("GET", "/api/subscription/plans", { needs })).plans;
  },
  staleTime: 60_000,
});

export interface UpgradeQuote {
  fromPlanName: string;
  toPlanName: string;
  /** What the upgrade costs. */
  diffFen: number;
  /** What the rest of the current plan is worth. */
  refundFen: number;
  expiresAt: string;
  remainingDays: number;
  boostPacks: number;
  boostCap5h: number;
  boostCap1w: number;
}

type UpgradePreview = { upgradable: true; quote: UpgradeQuote } | { upgradable: false; reason: string };

export const upgradeQuery = (workspace: string, planId: string) =>
  queryOptions({
    queryKey: ["upgrade-preview", workspace, planId],
    queryFn: () => request<UpgradePreview>("POST", "/api/subscription/upgrade/preview", { body: { planId } }),
    staleTime: 30_000,
  });

export interface BoostPreview {
  perPackFen: number;
  remainingDays: number;
  planName: string;
  expiresAt: string;
  currentCap5h: number;
  currentCap1w: number;
  /** The usage limits after the user has bought one more boost pack. */
  afterCap5h: number;
  afterCap1w: number;
  boostPacksOwned: number;
  upgradeOption?: { planName: string; upgradeFen: number; afterCap1w: number; thresholdPacks: number } | null;
}

export const boostQuery = (workspace: string) =>
  queryOptions({
    queryKey: ["boostPreview", workspace],
    queryFn: () => request<BoostPreview>("GET", "/api/subscription/boost/preview?packs=1"),
  });

export const pricingQuery = queryOptions({
  queryKey: ["pricing"],
  queryFn: () =>
    request<{ estimate?: { model: string; tokensPerCredit: number } | null }>("GET", "/api/billing/pricing", {
      as: "nobody",
    }),
  staleTime: 60 * 60_000,
});
