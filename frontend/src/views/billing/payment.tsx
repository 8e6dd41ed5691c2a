import { useQuery } from "@tanstack/react-query";
import { CircleAlert, CircleCheck, ExternalLink } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { RelayOfflineError } from "../../account/client";
import { yuan } from "../../format";
import { t } from "../../i18n";
import { textOf } from "../../problem";
import { refreshBilling } from "../../queries";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { Notice } from "../../ui/Notice";
import { Spinner } from "../../ui/Spinner";
import { AgreementCheck } from "./Agreement";
import { openPayment, orderQuery, type Purchase } from "./service";

/** Returns the text for a purchase that failed before there was an order to pay. */
export const purchaseFailure = (error: unknown) =>
  error instanceof RelayOfflineError ? t("recharge.offline") : textOf(error);

interface DialogProps {
  /** What is bought, in one line. */
  item: string;
  priceFen: number;
  /** Places the order and closes the dialog. */
  onPay: () => Promise<void>;
  onCancel: () => void;
}

/** Shows once more what is bought and what it costs. Then the browser opens for the payment. */
export function PaymentDialog({ item, priceFen, onPay, onCancel }: DialogProps) {
  const [agreed, setAgreed] = useState(false);
  return (
    <ActionDialog
      title={t("pay.title")}
      action={t("pay.confirm")}
      disabled={!agreed}
      failureText={purchaseFailure}
      onAction={onPay}
      onCancel={onCancel}
    >
      <div className="flex items-baseline justify-between gap-4 rounded-lg bg-sunken px-4 py-3 text-ink">
        <div>{item}</div>
        <div className="text-lg font-medium tabular-nums">{yuan(priceFen)}</div>
      </div>
      <p className="mt-3">{t("pay.next")}</p>
      <AgreementCheck agreed={agreed} onChange={setAgreed} />
    </ActionDialog>
  );
}

interface PaymentProps {
  purchase: Purchase;
  /** Says what happens after the payment. */
  text: string;
  /** Called when the user stops waiting. The order stays in the records. */
  onClose: () => void;
  /** Shown once the order is paid and delivered. */
  children: ReactNode;
}

/** Waits while the user pays an order in the browser, then shows how it has ended. */
export function Payment({ purchase, text, onClose, children }: PaymentProps) {
  const order = useQuery(orderQuery(purchase.orderId)).data;
  const status = order?.status ?? "pending";
  useEffect(() => void refreshBilling(), [status]);

  if (status === "paid" && order?.exceptionState)
    return (
      <Outcome tone="warn" title={t("pay.exception")} onClose={onClose}>
        {t("pay.exceptionText", { orderId: purchase.orderId })}
      </Outcome>
    );
  if (status === "paid") return children;
  return (
    <div className="flex flex-col items-center py-6 text-center">
      <Mark>
        <ExternalLink size={20} aria-hidden />
      </Mark>
      <h2 className="text-lg text-ink">{t("sub.purchase.browserTitle")}</h2>
      <p className="mt-1 max-w-md text-ink-soft">{text}</p>
      {status === "pending" ? (
        <p role="status" className="mt-4 flex items-center gap-2 text-ink-faint">
          <Spinner />
          {t("pay.waiting")}
        </p>
      ) : (
        <Notice tone="warn" className="mt-4">
          {t("pay.expired")}
        </Notice>
      )}
      <div className="mt-5 flex gap-2">
        <Button onClick={onClose}>{t("common.cancel")}</Button>
        {status === "pending" && (
          <Button look="primary" onClick={() => openPayment(purchase.payUrl)}>
            {t("pay.open")}
          </Button>
        )}
      </div>
    </div>
  );
}

interface OutcomeProps {
  tone?: "accent" | "warn";
  title: string;
  children?: ReactNode;
  /** Details of the purchase, each with its label. */
  facts?: [name: string, value: string][];
  onClose: () => void;
}

/** Shows how a purchase has ended. */
export function Outcome({ tone = "accent", title, children, facts = [], onClose }: OutcomeProps) {
  return (
    <div role="status" className="flex flex-col items-center py-6 text-center">
      <Mark tone={tone}>
        {tone === "accent" ? <CircleCheck size={20} aria-hidden /> : <CircleAlert size={20} aria-hidden />}
      </Mark>
      <h2 className="text-lg text-ink">{title}</h2>
      <p className="mt-1 max-w-md text-ink-soft select-text">{children}</p>
      {facts.length > 0 && <Facts facts={facts} className="mt-4 w-full max-w-sm text-left" />}
      <Button look="primary" className="mt-5" onClick={onClose}>
        {t("pay.done")}
      </Button>
    </div>
  );
}

const marks = {
  plain: "bg-sunken text-ink-faint",
  accent: "bg-accent-soft text-accent",
  warn: "bg-warn-soft text-warn",
};

const Mark = ({ tone = "plain", children }: { tone?: keyof typeof marks; children: ReactNode }) => (
  <div className={classes("mb-2 grid size-11 place-items-center rounded-full", marks[tone])}>{children}</div>
);

interface FactsProps {
  facts: [name: string, value: string][];
  className?: string;
}

/** A list like on a receipt: names on the left, values on the right. */
export const Facts = ({ facts, className }: FactsProps) => (
  <dl className={classes("divide-y divide-line rounded-lg border border-line px-4", className)}>
    {facts.map(([name, value]) => (
      <div key={name} className="flex justify-between gap-4 py-2">
        <dt className="text-ink-soft">{name}</dt>
        <dd className="text-right text-ink tabular-nums">{value}</dd>
      </div>
    ))}
  </dl>
);
