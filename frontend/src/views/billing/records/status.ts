import type { InvoiceStatus } from "../../../account/invoices";
import type { Tone } from "../../../ui/Notice";

export const statusTone: Record<InvoiceStatus, Tone> = {
  pending: "neutral",
  issuing: "neutral",
  issued: "accent",
  failed: "danger",
  manual_review: "warn",
};
