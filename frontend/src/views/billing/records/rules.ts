import type { PaymentRecord, RedeemRecord } from "./service";

type Entry =
  | { id: string; at: string; payment: PaymentRecord; redeem?: undefined }
  | { id: string; at: string; redeem: RedeemRecord; payment?: undefined };

/** Returns payments and redeemed codes in one list, the newest first. */
export const entriesOf = (payments: PaymentRecord[], redeems: RedeemRecord[]): Entry[] =>
  [
    ...payments.map((payment) => ({ id: `r-${payment.orderId}`, at: payment.createdAt, payment })),
    ...redeems.map((redeem) => ({ id: `d-${redeem.id}`, at: redeem.redeemedAt, redeem })),
  ].sort((one, other) => Date.parse(other.at) - Date.parse(one.at));

/** Formats a time as "03-07 14:05". */
export function shortTime(at: string): string {
  const date = new Date(at);
  const two = (value: number) => String(value).padStart(2, "0");
  return `${two(date.getMonth() + 1)}-${two(date.getDate())} ${two(date.getHours())}:${two(date.getMinutes())}`;
}

/**
 * Returns the start of an order's number, which users can quote to support. Null for gifts, which have no
 * order.
 */
export const shortOrder = (orderId: string) =>
  orderId && !orderId.startsWith("team-seat-bonus-") ? orderId.slice(0, 8) : null;

/**
 * Returns whether the user can request an invoice for the payment. The money must have arrived, must not have
 * been refunded, and must not be on an invoice yet.
 */
export const invoiceable = (payment: PaymentRecord) =>
  payment.status === "paid" &&
  payment.method === "alipay" &&
  payment.kind !== "system_gift" &&
  !payment.exceptionState &&
  !payment.refundedFen &&
  !payment.invoiceStatus;

/** Adds a payment to those selected for an invoice, or removes it. Adds nothing if the invoice is full. */
export function toggled(ticked: string[], id: string, most: number): string[] {
  if (ticked.includes(id)) return ticked.filter((each) => each !== id);
  return ticked.length < most ? [...ticked, id] : ticked;
}

export const allTicked = (ticked: string[], eligible: string[], most: number) =>
  ticked.length === Math.min(eligible.length, most);

/** Chooses as many payments as fit on an invoice, or none if they are chosen already. */
export const toggledAll = (ticked: string[], eligible: string[], most: number) =>
  allTicked(ticked, eligible, most) ? [] : eligible.slice(0, most);
