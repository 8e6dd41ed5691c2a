import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { RelayOfflineError } from "../../../account/client";
import { invoicesQuery } from "../../../account/invoices";
import { yuan } from "../../../format";
import { t } from "../../../i18n";
import { refreshBilling } from "../../../queries";
import { workspaceId } from "../../../session/session";
import { Button } from "../../../ui/Button";
import { Card } from "../../../ui/Card";
import { NearEnd } from "../../../ui/NearEnd";
import { useWatched } from "../../../watched";
import { InvoiceDialog } from "./InvoiceDialog";
import { InvoiceFolder } from "./InvoiceFolder";
import { PaymentRow, RedeemRow } from "./rows";
import { allTicked, entriesOf, invoiceable, toggled, toggledAll } from "./rules";
import { paymentsQuery, redeemsQuery } from "./service";

interface Props {
  title: string;
  includeRedeem?: boolean;
}

const page = 8;

/** The user's payments and redeemed codes, with the invoices for them. */
export function Records({ title, includeRedeem = true }: Props) {
  const workspace = useWatched(workspaceId);
  const payments = useQuery(paymentsQuery(workspace));
  const redeems = useQuery({ ...redeemsQuery, enabled: includeRedeem });
  const invoices = useQuery(invoicesQuery(workspace));
  const [shown, setShown] = useState(page);
  const [choosing, setChoosing] = useState(false);
  const [chosen, setChosen] = useState<string[]>([]);
  const [applying, setApplying] = useState(false);
  // Null while the list of requested invoices is closed. If this is an id, the list highlights that invoice.
  const [folder, setFolder] = useState<true | string | null>(null);

  const entries = entriesOf(payments.data ?? [], (includeRedeem && redeems.data) || []);
  const loading = payments.isLoading || redeems.isLoading;
  const offline = [payments.error, redeems.error].some((error) => error instanceof RelayOfflineError);
  if (!loading && !offline && entries.length === 0) return null;

  const eligible = (payments.data ?? []).filter(invoiceable);
  // Leave out chosen payments that can't be invoiced any more.
  const ticked = chosen.filter((id) => eligible.some(({ orderId }) => orderId === id));
  const enabled = invoices.data?.enabled;
  const applications = invoices.data?.applications ?? [];
  const most = invoices.data?.maxOrders ?? 50;
  const maxAmountFen = invoices.data?.maxAmountFen ?? Infinity;
  const ids = entries.flatMap(({ payment }) => (payment && invoiceable(payment) ? [payment.orderId] : []));
  const total = eligible
    .filter(({ orderId }) => ticked.includes(orderId))
    .reduce((sum, { amountFen }) => sum + amountFen, 0);
  const stopChoosing = () => {
    setChoosing(false);
    setChosen([]);
  };

  return (
    <Card
      title={title}
      action={
        <div className="flex gap-2">
          {applications.length > 0 && !choosing && (
            <Button look="quiet" onClick={() => setFolder(true)}>
              {t("invoices.folder")} {applications.length}
            </Button>
          )}
          <Button
            disabled={!invoices.data || (!choosing && (!enabled || eligible.length === 0))}
            title={invoices.data && !enabled ? t("invoices.closedText") : undefined}
            onClick={choosing ? stopChoosing : () => setChoosing(true)}
          >
            {t(
              choosing
                ? "invoices.stop"
                : invoices.data && !enabled
                  ? "invoices.closed"
                  : payments.data && eligible.length === 0
                    ? "invoices.nothing"
                    : "invoices.apply",
            )}
          </Button>
        </div>
      }
    >
      {choosing && <p className="mb-2 text-sm text-ink-soft">{t("invoices.choose", { max: most })}</p>}
      {loading && entries.length === 0 && <Placeholders />}
      {offline && <p className="py-3 text-center text-ink-faint">{t("history.offline")}</p>}
      <ul aria-label={title} className="divide-y divide-line">
        {entries
          .slice(0, shown)
          .map(({ id, payment, redeem }) =>
            payment ? (
              <PaymentRow
                key={id}
                payment={payment}
                ticked={
                  choosing && invoiceable(payment)
                    ? ticked.includes(payment.orderId)
                    : choosing
                      ? null
                      : undefined
                }
                onTick={() => setChosen(toggled(ticked, payment.orderId, most))}
                onInvoice={setFolder}
              />
            ) : (
              <RedeemRow key={id} redeem={redeem} indented={choosing} />
            ),
          )}
      </ul>
      {shown < entries.length && (
        <NearEnd key={shown} distance={160} onReach={() => setShown(shown + page)} />
      )}
      {choosing && (
        <footer className="sticky bottom-0 -mx-5 -mb-5 flex flex-wrap items-center gap-2 rounded-b-xl border-t border-line bg-surface px-5 py-3">
          <div className="mr-auto tabular-nums">
            {t("invoices.chosen", { count: ticked.length, amount: yuan(total) })}
          </div>
          {ids.length > 0 && (
            <Button look="quiet" onClick={() => setChosen(toggledAll(ticked, ids, most))}>
              {t(allTicked(ticked, ids, most) ? "invoices.chooseNone" : "invoices.chooseAll")}
            </Button>
          )}
          <Button
            look="primary"
            disabled={ticked.length === 0 || total > maxAmountFen}
            onClick={() => setApplying(true)}
          >
            {t(total > maxAmountFen ? "invoices.tooMuch" : "invoices.next")}
          </Button>
        </footer>
      )}
      {applying && (
        <InvoiceDialog
          orderIds={ticked}
          totalFen={total}
          onDone={(application) => {
            setApplying(false);
            stopChoosing();
            void refreshBilling();
            setFolder(application);
          }}
          onClose={() => setApplying(false)}
        />
      )}
      {folder && <InvoiceFolder first={folder === true ? null : folder} onClose={() => setFolder(null)} />}
    </Card>
  );
}

const Placeholders = () => (
  <div role="status" aria-label={t("common.loading")} className="animate-late">
    {[1, 2, 3].map((row) => (
      <div key={row} className="my-3 h-9 animate-pulse rounded-lg bg-sunken" />
    ))}
  </div>
);
