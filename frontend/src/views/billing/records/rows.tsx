import { type ReactNode, useState } from "react";
import { request } from "../../../account/client";
import { credits, yuan } from "../../../format";
import { t } from "../../../i18n";
import { appDialog } from "../../../navigation";
import { refreshBilling } from "../../../queries";
import { Button, TextButton } from "../../../ui/Button";
import { Checkbox } from "../../../ui/fields";
import { Badge, Notice, type Tone } from "../../../ui/Notice";
import { toast } from "../../../ui/toasts";
import { planName } from "../rules";
import { openPayment, orderPath } from "../service";
import { shortOrder, shortTime } from "./rules";
import type { PaymentRecord, RedeemRecord } from "./service";
import { statusTone } from "./status";

interface PaymentProps {
  payment: PaymentRecord;
  /**
   * Whether the user has selected the payment for an invoice. Null if the payment can't be invoiced,
   * undefined while the user isn't selecting payments.
   */
  ticked?: boolean | null;
  onTick: () => void;
  onInvoice: (application: string) => void;
}

export function PaymentRow({ payment, ticked, onTick, onInvoice }: PaymentProps) {
  const { orderId, amountFen, invoiceStatus, invoiceApplicationId: application } = payment;
  const gift = payment.kind === "system_gift";
  const amount = gift ? `+${credits(amountFen)}` : yuan(amountFen);
  const [tone, state] = stateOf(payment);
  const chip = invoiceStatus && (
    <Badge tone={statusTone[invoiceStatus]}>{t(`invoices.status.${invoiceStatus}`)}</Badge>
  );
  return (
    <li className="flex gap-3 py-3">
      {ticked !== undefined && (
        <label className="flex h-8 w-4 items-center">
          {ticked !== null && (
            <Checkbox
              aria-label={`${amount} ${shortTime(payment.createdAt)}`}
              checked={ticked}
              onChange={onTick}
            />
          )}
        </label>
      )}
      <div className="min-w-0 flex-1">
        <div className="font-medium tabular-nums">{amount}</div>
        <p className="text-sm text-ink-soft tabular-nums">
          <OrderLine text={aboutOf(payment).join(" · ")} id={gift ? "" : orderId} />
        </p>
        <Trouble payment={payment} />
      </div>
      <div className="flex shrink-0 flex-wrap items-center justify-end gap-2 self-start">
        {chip && application ? (
          <button
            type="button"
            title={t("invoices.show")}
            className="rounded-full"
            onClick={() => onInvoice(application)}
          >
            {chip}
          </button>
        ) : (
          chip
        )}
        <Badge tone={tone}>{t(state)}</Badge>
        {payment.status === "pending" && <Unpaid orderId={orderId} />}
      </div>
    </li>
  );
}

function aboutOf({ kind, createdAt, planName: plan, ...payment }: PaymentRecord): string[] {
  const time = shortTime(createdAt);
  if (kind === "system_gift") return [time, t("history.gift"), t("history.giftFrom")];
  const team = kind === "plan" && payment.workspaceId;
  return [
    time,
    t(team ? "history.kind.seats" : `history.kind.${kind ?? "wallet"}`),
    kind && kind !== "wallet" && plan ? planName(plan) : "",
    payment.boostPacks ? t("history.packs", { count: payment.boostPacks }) : "",
    payment.workspaceId && payment.seatCount ? t("history.seats", { count: payment.seatCount }) : "",
    payment.method ? t(`history.method.${payment.method}`) : "",
  ].filter(Boolean);
}

function stateOf({ status, exceptionState, refundedFen, amountFen }: PaymentRecord) {
  if (refundedFen)
    return ["neutral", refundedFen >= amountFen ? "history.refunded" : "history.partly"] as const;
  if (exceptionState === "resolved") return ["neutral", "history.refunded"] as const;
  if (exceptionState) return ["warn", "history.refunding"] as const;
  const tones: Record<typeof status, Tone> = { paid: "accent", pending: "warn", expired: "neutral" };
  return [tones[status], `history.${status}`] as const;
}

/** A text, and the start of an order's number, which tells orders apart. A click copies the whole number. */
export function OrderLine({ text, id }: { text: string; id: string }) {
  const short = shortOrder(id);
  if (!short) return text;
  return (
    <>
      {text && `${text} · `}
      <CopyButton id={id} title={t("history.orderTip", { id })}>
        {t("history.order", { ref: short })}
      </CopyButton>
    </>
  );
}

const saidForMs = 2000;

function CopyButton({ id, title, children }: { id: string; title?: string; children: ReactNode }) {
  const [copied, setCopied] = useState(false);
  const say = () => {
    setCopied(true);
    setTimeout(() => setCopied(false), saidForMs);
  };
  const copy = () => navigator.clipboard.writeText(id).then(say, () => toast(t("common.copyFailed"), "warn"));
  return (
    <TextButton title={title} onClick={copy}>
      {copied ? t("common.copied") : children}
    </TextButton>
  );
}

/** Says what went wrong with a paid order, and what happens with the money. */
function Trouble({
  payment: { orderId, exceptionState, refundedFen, amountFen },
}: {
  payment: PaymentRecord;
}) {
  const open = exceptionState === "pending";
  if (refundedFen && !open) {
    const amount = yuan(refundedFen);
    return (
      <p className="mt-1 text-sm text-ink-soft">
        {refundedFen >= amountFen
          ? t("history.refundedText", { amount })
          : t("history.partlyText", { amount, total: yuan(amountFen) })}
      </p>
    );
  }
  if (!exceptionState) return null;
  return (
    <Notice tone={open ? "warn" : "neutral"} className="mt-2">
      {open && <span className="block font-medium">{t("history.undelivered")}</span>}
      <span className="block">{t(open ? "history.undeliveredText" : "history.resolvedText")}</span>
      <span className="block text-sm break-all select-text">{orderId}</span>
      <span className="mt-1 flex gap-4">
        <CopyButton id={orderId}>{t("history.copyOrder")}</CopyButton>
        <TextButton onClick={() => appDialog.set("support")}>{t("history.support")}</TextButton>
      </span>
    </Notice>
  );
}

/** Buttons for an order that isn't paid yet: to pay it, or to cancel it. */
function Unpaid({ orderId }: { orderId: string }) {
  const [busy, setBusy] = useState(false);
  const run = async (action: () => Promise<void>) => {
    setBusy(true);
    try {
      await action();
    } catch {
      // Ignore failures: the order may have ended meanwhile, and the refreshed records show that.
    }
    await refreshBilling();
    setBusy(false);
  };
  const pay = async () =>
    openPayment((await request<{ payUrl: string }>("POST", `${orderPath(orderId)}/pay`)).payUrl);
  const cancel = async () => void (await request("POST", `${orderPath(orderId)}/cancel`));
  return (
    <>
      <Button disabled={busy} onClick={() => void run(pay)}>
        {t("history.pay")}
      </Button>
      <Button look="quiet" disabled={busy} onClick={() => void run(cancel)}>
        {t("history.cancel")}
      </Button>
    </>
  );
}

export function RedeemRow({ redeem, indented }: { redeem: RedeemRecord; indented: boolean }) {
  const about = [
    shortTime(redeem.redeemedAt),
    t(`redeem.type.${redeem.type}`),
    redeem.workspaceName ? t("redeem.team", { name: redeem.workspaceName }) : "",
    redeem.note?.trim() ?? "",
  ];
  return (
    <li className="flex gap-3 py-3">
      {indented && <span className="w-4" />}
      <div className="min-w-0 flex-1">
        <div className="font-medium tabular-nums">{worthOf(redeem)}</div>
        <p className="text-sm text-ink-soft tabular-nums">{about.filter(Boolean).join(" · ")}</p>
      </div>
      <Badge tone="accent">{t("redeem.redeemed")}</Badge>
    </li>
  );
}

function worthOf({ type, planName: plan, seatCount, amountFen }: RedeemRecord): string {
  const name = plan ? planName(plan) : t(`redeem.type.${type}`);
  if (type === "team_seat") return `${name} · ${t("history.seats", { count: seatCount ?? 1 })}`;
  return type === "plan" ? name : credits(amountFen ?? 0);
}
