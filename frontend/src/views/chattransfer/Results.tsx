import { t } from "../../i18n";
import type { ImportReport } from "../../native/contract";
import { Card } from "../../ui/Card";
import { Badge } from "../../ui/Notice";
import { resultsSummary } from "./rules";

/** Says for each imported thread how the import has ended. */
export function Results({ reports }: { reports: readonly ImportReport[] }) {
  return (
    <Card title={t("transfer.results")}>
      <p className="-mt-3 mb-2 text-ink-soft">{resultsSummary(reports)}</p>
      <ul className="divide-y divide-line">
        {reports.map(({ snapshotId, title, outcome }, index) => (
          <li key={`${snapshotId}-${index}`} className="py-3 last:pb-0">
            <div className="flex items-center gap-2">
              <span className="truncate">{title}</span>
              <Badge tone={outcome === "unsupported" ? "warn" : "accent"}>{t(`transfer.${outcome}`)}</Badge>
            </div>
            <p className="text-sm text-ink-faint">{t(`transfer.${outcome}.text`)}</p>
          </li>
        ))}
      </ul>
    </Card>
  );
}
