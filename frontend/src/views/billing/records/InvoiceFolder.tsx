import { useQuery } from "@tanstack/react-query";
import { Download, ReceiptText } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { type InvoiceApplication, invoicesQuery } from "../../../account/invoices";
import { failureText } from "../../../account/reporter";
import { yuan } from "../../../format";
import { t } from "../../../i18n";
import { call } from "../../../native";
import { Problem } from "../../../problem";
import { workspaceId } from "../../../session/session";
import { dialogs } from "../../../shell";
import { Answer } from "../../../ui/Answer";
import { Button, TextButton } from "../../../ui/Button";
import { classes } from "../../../ui/classes";
import { Dialog } from "../../../ui/Dialog";
import { Badge } from "../../../ui/Notice";
import { Empty } from "../../../ui/states";
import { useWatched } from "../../../watched";
import { typeOf } from "./InvoiceDialog";
import { OrderLine } from "./rows";
import { shortTime } from "./rules";
import { statusTone } from "./status";

interface Props {
  /** The id of the requested invoice that the list highlights and scrolls to. */
  first: string | null;
  onClose: () => void;
}

/** The invoices that the user has requested. They can be downloaded once they are issued. */
export function InvoiceFolder({ first, onClose }: Props) {
  const overview = useQuery({
    ...invoicesQuery(useWatched(workspaceId)),
    refetchOnMount: "always",
  });
  const count = overview.data?.applications?.length ?? 0;
  return (
    <Dialog title={t("invoices.folder")} wide onClose={onClose}>
      <p className="text-sm">
        {count > 0 && `${t("invoices.count", { count })} · `}
        {t("invoices.folderText")}
      </p>
      <Answer query={overview} failed={t("invoices.failed")} offline={t("history.offline")}>
        {({ applications = [] }) =>
          applications.length === 0 ? (
            <Empty icon={<ReceiptText size={20} aria-hidden />} title={t("invoices.none")} />
          ) : (
            <ul className="mt-3 flex flex-col gap-3">
              {applications.map((application) => (
                <Invoice
                  key={application.id}
                  application={application}
                  highlighted={application.id === first}
                />
              ))}
            </ul>
          )
        }
      </Answer>
    </Dialog>
  );
}

function Invoice({ application, highlighted }: { application: InvoiceApplication; highlighted: boolean }) {
  const { status, amountFen, title, createdAt, issuedAt, invoiceNo, failureReason } = application;
  const row = useRef<HTMLLIElement>(null);
  useEffect(() => {
    if (highlighted) row.current!.scrollIntoView?.({ block: "nearest" });
  }, [highlighted]);
  const facts = [
    t("invoices.appliedAt", { time: shortTime(createdAt) }),
    issuedAt && t("invoices.issuedAt", { time: shortTime(issuedAt) }),
    invoiceNo && t("invoices.number", { no: invoiceNo }),
  ];
  return (
    <li
      ref={row}
      aria-current={highlighted || undefined}
      className={classes("rounded-xl border p-4", highlighted ? "border-accent" : "border-line")}
    >
      <div className="flex items-center justify-between gap-4">
        <span className="text-lg font-medium text-ink tabular-nums">{yuan(amountFen)}</span>
        <Badge tone={statusTone[status]}>{t(`invoices.status.${status}`)}</Badge>
      </div>
      <p className="select-text">{[title.name, t(typeOf(title))].join(" · ")}</p>
      <p className="text-sm text-ink-faint tabular-nums">{facts.filter(Boolean).join(" · ")}</p>
      {status === "failed" ? (
        <p className="mt-1 text-danger">
          {failureReason ? t("invoices.failedBecause", { reason: failureReason }) : t("invoices.failedText")}
        </p>
      ) : (
        status !== "issued" && <p className="mt-1">{t("invoices.underWay")}</p>
      )}
      <Orders application={application} />
      {application.fileAvailable && <DownloadButton application={application} />}
    </li>
  );
}

const few = 3;

function Orders({ application }: { application: InvoiceApplication }) {
  const [all, setAll] = useState(false);
  const orders: NonNullable<InvoiceApplication["orders"]> =
    application.orders ?? (application.orderIds ?? []).map((orderId) => ({ orderId }));
  if (orders.length === 0) return null;
  return (
    <div className="mt-2 text-sm">
      <div>{t("invoices.orders", { count: orders.length })}</div>
      <ul className="text-ink-faint tabular-nums">
        {orders.slice(0, all ? undefined : few).map(({ orderId, amountFen, createdAt }) => (
          <li key={orderId}>
            <OrderLine
              text={[amountFen !== undefined && yuan(amountFen), createdAt && shortTime(createdAt)]
                .filter(Boolean)
                .join(" · ")}
              id={orderId}
            />
          </li>
        ))}
      </ul>
      {orders.length > few && (
        <TextButton onClick={() => setAll(!all)}>
          {all ? t("invoices.fewer") : t("invoices.more", { count: orders.length - few })}
        </TextButton>
      )}
    </div>
  );
}

function DownloadButton({
  application: { id, fileName, fileUrl: url },
}: {
  application: InvoiceApplication;
}) {
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const download = async () => {
    if (!url) throw new Problem(t("invoices.noFile"));
    const destination = await dialogs
      .saveFile({
        title: t("invoices.save"),
        defaultPath: fileName?.trim() || t("invoices.fileName", { id: id.slice(0, 8) }),
        filters: [{ name: "PDF", extensions: ["pdf"] }],
      })
      // If the file dialog fails, download nothing, as if the user had cancelled the dialog.
      .catch(() => null);
    if (destination) await call("download_invoice_pdf", { url, destination });
  };
  const run = async () => {
    setBusy(true);
    setFailure(null);
    try {
      await download();
    } catch (error) {
      setFailure(failureText(error, "invoices.download"));
    }
    setBusy(false);
  };
  return (
    <div className="mt-3">
      <Button icon={<Download size={14} aria-hidden />} busy={busy} onClick={() => void run()}>
        {t(busy ? "invoices.downloading" : "invoices.download")}
      </Button>
      {failure && (
        <p role="alert" className="mt-1.5 text-sm text-danger">
          {failure}
        </p>
      )}
    </div>
  );
}
