import { useQueries } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { t } from "../../i18n";
import { call, on } from "../../native";
import type { ImportReport, LanTransferOffer } from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Page } from "../../ui/Page";
import { Row } from "../../ui/Row";
import { CodeCard } from "./CodeCard";
import { ImportDialog } from "./ImportDialog";
import { Results } from "./Results";
import { transferSize } from "./rules";
import { useTransferStatus } from "./session";

interface Props {
  offer: LanTransferOffer;
  reports: readonly ImportReport[];
  onImported: (report: ImportReport) => void;
  onDone: () => void;
}

interface Arrived {
  id: string;
  bytes: number;
  /** The position in the order of arrival, beginning with 1. */
  number: number;
}

/** Receives threads from a phone that scans the code. The user confirms each one before its import. */
export function Receiving({ offer, reports, onImported, onDone }: Props) {
  const { status, over, failure } = useTransferStatus(offer);
  const [arrived, setArrived] = useState<readonly Arrived[]>([]);
  const [handled, setHandled] = useState<readonly string[]>([]);
  const [chosen, setChosen] = useState<string>();
  useEffect(
    () =>
      on("codex-chat-transfer-received", ({ id, bytes }) =>
        setArrived((before) =>
          before.some((item) => item.id === id)
            ? before
            : [...before, { id, bytes, number: before.length + 1 }],
        ),
      ),
    [],
  );
  const previews = useQueries({
    queries: arrived.map(({ id }) => ({
      queryKey: ["chatTransfer.previewReceived", offer.sessionId, id],
      queryFn: () => call("preview_received_chatpack", { uploadId: id }),
      staleTime: Infinity,
    })),
  });
  const waiting = arrived
    .map((item, index) => ({ ...item, preview: previews[index]!.data, loading: previews[index]!.isPending }))
    .map((item) => ({
      ...item,
      title: item.preview?.title || t("transfer.receive.untitled", { index: item.number }),
    }))
    .filter(({ id }) => !handled.includes(id));
  const importing = waiting.find(({ id }) => id === chosen);
  // Keep the user on this page: chat packages that wait here would be lost.
  useLeaveGuard({ busy: !over || waiting.length > 0 });

  const title = waiting.length
    ? t("transfer.receive.arrived", { count: waiting.length })
    : reports.length
      ? t("transfer.receive.handled", { count: reports.length })
      : t("transfer.receive.waiting");
  const finished = reports.length > 0 && !waiting.length;
  return (
    <Page title={t("transfer.receive.title")} onBack={onDone}>
      <CodeCard
        offer={offer}
        title={title}
        failure={failure}
        text={t("transfer.receive.scan")}
        toPhone={false}
        expired={status === "expired"}
      >
        <Button look={finished ? "primary" : "plain"} onClick={onDone}>
          {t(finished ? "transfer.done" : "common.cancel")}
        </Button>
      </CodeCard>
      <Card title={t("transfer.receive.list")}>
        {waiting.length ? (
          <div className="-my-2 divide-y divide-line">
            {waiting.map(({ id, title, bytes, loading }) => (
              <Row key={id} label={title} hint={transferSize(bytes)}>
                <Button busy={loading} onClick={() => setChosen(id)}>
                  {t("transfer.receive.confirm")}
                </Button>
              </Row>
            ))}
          </div>
        ) : (
          <p className="text-ink-faint">
            {t(reports.length ? "transfer.receive.allHandled" : "transfer.receive.none")}
          </p>
        )}
      </Card>
      {reports.length > 0 && <Results reports={reports} />}
      {importing && (
        <ImportDialog
          item={importing}
          onCancel={() => setChosen(undefined)}
          onImported={(report) => {
            setHandled([...handled, importing.id]);
            setChosen(undefined);
            onImported(report);
          }}
        />
      )}
    </Page>
  );
}
