import { t } from "../../i18n";
import type { LanTransferOffer, TransferThread } from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Page } from "../../ui/Page";
import { Progress } from "../../ui/Progress";
import { CodeCard } from "./CodeCard";
import { useTransferStatus } from "./session";

interface Props {
  offer: LanTransferOffer;
  threads: readonly TransferThread[];
  onDone: () => void;
  /** Cancels the transfer, and lets the user change the selection of threads. */
  onReselect: () => void;
}

/** Shown once the chat packages are ready. The phone scans the code and downloads them. */
export function Sending({ offer, threads, onDone, onReselect }: Props) {
  const { status, completed, total, over, failure } = useTransferStatus(offer);
  useLeaveGuard({ busy: !over });

  const [title, text] = {
    waiting: [t("transfer.send.waiting"), t("transfer.send.scan")],
    transferring: [t("transfer.send.transferring", { done: completed, total }), t("transfer.send.scan")],
    completed: [t("transfer.send.completed"), t("transfer.send.completedText")],
    expired: [t("transfer.send.expired"), t("transfer.send.expiredText")],
  }[status] as [string, string];
  const done = status === "completed";
  return (
    <Page
      title={t("transfer.send.title")}
      intro={t("transfer.send.total", { count: threads.length })}
      onBack={done ? onDone : onReselect}
    >
      <CodeCard
        offer={offer}
        title={title}
        text={text}
        done={done}
        failure={failure}
        toPhone
        expired={status === "expired"}
      >
        {status === "transferring" && (
          <div className="mb-6">
            <Progress label={title} percent={(100 * completed) / total} />
          </div>
        )}
        {done ? (
          <Button look="primary" onClick={onDone}>
            {t("transfer.done")}
          </Button>
        ) : (
          <Button look={over ? "primary" : "plain"} onClick={onReselect}>
            {t(over ? "transfer.send.reselect" : "common.cancel")}
          </Button>
        )}
      </CodeCard>
      {done && (
        <Card title={t("transfer.send.sent")}>
          <ul className="-mt-2 divide-y divide-line">
            {threads.map(({ id, title }) => (
              <li key={id} className="truncate py-2">
                {title}
              </li>
            ))}
          </ul>
        </Card>
      )}
    </Page>
  );
}
