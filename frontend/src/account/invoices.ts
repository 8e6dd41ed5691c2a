import { queryOptions } from "@tanstack/react-query";
import { request } from "./client";

/** The person or company to whom an invoice is made out. */
export interface InvoiceTitle {
  kind: "company" | "personal";
  /** A company can deduct the tax of a "special" invoice. */
  invoiceType: "special" | "general";
  name: string;
  taxNo: string;
  email: string;
  address: string;
  phone: string;
  bankName: string;
  bankAccount: string;
}

export interface StoredTitle extends InvoiceTitle {
  id: string;
  isDefault: boolean;
}

export type InvoiceStatus = "pending" | "issuing" | "issued" | "failed" | "manual_review";

/** The user's request for an invoice, which covers one or more payments. */
export interface InvoiceApplication {
  id: string;
  status: InvoiceStatus;
  amountFen: number;
  title: Pick<InvoiceTitle, "name" | "invoiceType">;
  createdAt: string;
  issuedAt?: string | null;
  invoiceNo?: string | null;
  failureReason?: string | null;
  fileAvailable?: boolean;
  fileName?: string | null;
  fileUrl?: string | null;
  orders?: { orderId: string; amountFen?: number; createdAt?: string }[] | null;
  /** The service may send these ids instead of `orders`. */
  orderIds?: string[] | null;
}

interface InvoiceOverview {
  /** Whether users can request invoices. */
  enabled?: boolean;
  applications?: InvoiceApplication[];
  maxOrders?: number | null;
  maxAmountFen?: number | null;
  titles?: StoredTitle[];
  /** The user's default invoice title. Older versions of the account service send it instead of `titles`. */
  title?: StoredTitle | null;
}

const underWay: readonly unknown[] = ["pending", "issuing", "manual_review"] satisfies InvoiceStatus[];

/**
 * Returns how often a query has to read the invoices again, in milliseconds. Returns false if none of these
 * statuses can still change.
 */
export const untilWritten = (statuses: readonly unknown[] = []) =>
  statuses.some((status) => underWay.includes(status)) && 30_000;

export const invoicesQuery = (workspace: string) =>
  queryOptions({
    queryKey: ["invoice-overview", workspace],
    queryFn: () =>
      request<InvoiceOverview>("GET", "/api/billing/invoices", {
        needs: { "applications?": [{}], "titles?": [{}] },
      }),
    refetchInterval: ({ state }) => untilWritten(state.data?.applications?.map(({ status }) => status)),
  });

export const titlesOf = ({ titles, title }: InvoiceOverview) => titles ?? (title ? [title] : []);

const path = "/api/billing/invoices/title";
const pathOf = (id: string) => `${path}/${encodeURIComponent(id)}`;

export const titleService = {
  save: (title: InvoiceTitle, id?: string) =>
    request(id ? "PUT" : "POST", id ? pathOf(id) : path, { body: title }),
  makeDefault: (id: string) => request("POST", `${pathOf(id)}/default`),
  remove: (id: string) => request("DELETE", pathOf(id)),
};

/** Trims the texts of an invoice title, and empties the fields that this kind of invoice doesn't have. */
export function normalised(title: InvoiceTitle): InvoiceTitle {
  const company = title.kind === "company";
  const special = company && title.invoiceType === "special";
  // Turn missing fields into empty texts, because the service may leave out empty fields.
  const kept = (value: string | null | undefined, wanted = true) => (wanted && value ? value.trim() : "");
  return {
    kind: title.kind,
    invoiceType: special ? "special" : "general",
    name: kept(title.name),
    taxNo: kept(title.taxNo, company),
    email: kept(title.email),
    address: kept(title.address, special),
    phone: kept(title.phone, special),
    bankName: kept(title.bankName, special),
    bankAccount: kept(title.bankAccount, special),
  };
}

/** Returns the invalid fields of a normalised title. */
export function wrongFields(title: InvoiceTitle): (keyof InvoiceTitle)[] {
  const length = (value: string) => [...value].length;
  const within = (value: string, least: number, most: number) =>
    length(value) >= least && length(value) <= most;
  const special = title.invoiceType === "special";
  const right: Partial<Record<keyof InvoiceTitle, boolean>> = {
    name: within(title.name, 1, 100),
    taxNo: title.kind === "personal" || /^[0-9A-Za-z]{15,20}$/.test(title.taxNo),
    address: !special || within(title.address, 4, 100),
    phone: !special || /^[0-9+\-() ]{6,30}$/.test(title.phone),
    bankName: !special || within(title.bankName, 2, 60),
    bankAccount: !special || /^\d{8,32}$/.test(title.bankAccount.replace(/[\s-]/g, "")),
  };
  return (Object.keys(right) as (keyof InvoiceTitle)[]).filter((field) => !right[field]);
}
