import { useEffect, useState } from "react";
import { t } from "../../i18n";
import { on } from "../../native";
import { useLeaveGuard } from "../../navigation";
import { Card } from "../../ui/Card";
import { Page } from "../../ui/Page";
import { Progress } from "../../ui/Progress";

/** Shown while the chosen threads are being packed. */
export function Preparing({ total }: { total: number }) {
  const [done, setDone] = useState(0);
  useLeaveGuard({ busy: true });
  useEffect(
    () => on("codex-chat-transfer-prepare", (now) => now.total === total && setDone(now.done)),
    [total],
  );
  const text = t("transfer.send.preparing", { done, total });
  return (
    <Page title={t("transfer.send.title")} intro={t("transfer.send.total", { count: total })}>
      <Card title={text}>
        <Progress label={text} percent={Math.round((100 * done) / total)} />
        <p className="mt-4 text-ink-soft">{t("transfer.send.preparingText")}</p>
      </Card>
    </Page>
  );
}
