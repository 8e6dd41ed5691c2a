import { queryOptions } from "@tanstack/react-query";
import { request } from "../../../account/client";
import { type InvoiceStatus, untilWritten } from "../../../account/invoices";

/** An order in any state. */
export interface PaymentRecord {
  orderId: string;
  amountFen: number;
  createdAt: string;
  status: "paid" | "pending" | "expired";
  method?: "alipay" | "wechat" | null;
  kind?: "wallet" | "plan" | "upgrade" | "boost" | "system_gift" | null;
  planName?: string | null;
  boostPacks?: number | null;
  /** Set if the order is for a team's seats. */
  workspaceId?: string | null;
  seatCount?: number | null;
  /** Set if the money arrived, but not the goods: "pending" until the money is refunded. */
  exceptionState?: "pending" | "resolved" | null;
  refundedFen?: number | null;
  invoiceStatus?: InvoiceStatus | null;
  invoiceApplicationId?: string | null;
}

export interface RedeemRecord {
  id: string;
  redeemedAt: string;
  type: "wallet" | "plan" | "team_wallet" | "team_seat";
  planName?: string | null;
  seatCount?: number | null;
  amountFen?: number | null;
  workspaceName?: string | null;
  note?: string | null;
}

const list = async <Item>(path: string) =>
  (await request<{ items: Item[] }>("GET", path, { needs: { items: [{}] } })).items;

export const paymentsQuery = (workspace: string) =>
  queryOptions({
    queryKey: ["recharge-records", workspace],
    queryFn: () => list<PaymentRecord>("/api/billing/records"),
    refetchInterval: ({ state }) => untilWritten(state.data?.map(({ invoiceStatus }) => invoiceStatus)),
  });

export const redeemsQuery = queryOptions({
  queryKey: ["redeem-records"],
  queryFn: () => list<RedeemRecord>("/api/billing/redeem/records"),
});
