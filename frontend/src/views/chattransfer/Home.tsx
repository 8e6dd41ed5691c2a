import type { UseQueryResult } from "@tanstack/react-query";
import { ChevronRight, Download, Trash2, Upload } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../../i18n";
import type { ImportReport, TransferThread } from "../../native/contract";
import { textOf } from "../../problem";
import { useInactive } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Notice } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { Spinner } from "../../ui/Spinner";
import { Failed } from "../../ui/states";
import { Results } from "./Results";

interface Props {
  threads: UseQueryResult<TransferThread[]>;
  reports: readonly ImportReport[];
  failure?: string;
  starting: boolean;
  onReceive: () => void;
  onSend: () => void;
  onCleanup: () => void;
}

export function Home({ threads, reports, failure, starting, ...props }: Props) {
  const about = threads.data
    ? t(threads.data.length ? "transfer.export.about" : "transfer.export.empty")
    : t(threads.error ? "transfer.export.failed" : "transfer.export.loading");
  return (
    <Page title={t("tile.chattransfer")} intro={t("tile.chattransfer.about")}>
      {failure && <Notice tone="danger">{failure}</Notice>}
      <Card>
        <div className="-m-5 divide-y divide-line">
          <Choice
            icon={starting ? <Spinner size={20} /> : <Download size={20} aria-hidden />}
            title={t("transfer.import")}
            about={t("transfer.import.about")}
            disabled={starting}
            onClick={props.onReceive}
          />
          <Choice
            icon={<Upload size={20} aria-hidden />}
            title={t("transfer.export")}
            about={about}
            disabled={starting || !threads.data?.length}
            onClick={props.onSend}
          />
          <Choice
            icon={<Trash2 size={20} aria-hidden />}
            title={t("cleanup.title")}
            about={t("cleanup.about")}
            disabled={starting}
            onClick={props.onCleanup}
          />
        </div>
      </Card>
      {reports.length > 0 && <Results reports={reports} />}
      {threads.error && !threads.data && (
        <Card>
          <Failed
            title={t("transfer.listFailed")}
            reason={textOf(threads.error)}
            onRetry={() => threads.refetch()}
          />
        </Card>
      )}
      <p className="max-w-160 text-sm text-ink-faint">{t("transfer.privacy")}</p>
    </Page>
  );
}

interface ChoiceProps {
  icon: ReactNode;
  title: string;
  about: string;
  disabled?: boolean;
  onClick: () => void;
}

function Choice({ icon, title, about, disabled, onClick }: ChoiceProps) {
  return (
    <button
      type="button"
      {...useInactive(disabled, onClick)}
      className="flex w-full items-center gap-4 px-5 py-4 text-left transition-colors first:rounded-t-xl last:rounded-b-xl hover:bg-sunken disabled:pointer-events-none aria-disabled:pointer-events-none"
    >
      <span className="grid size-10 shrink-0 place-items-center rounded-lg bg-accent-soft text-accent">
        {icon}
      </span>
      <span className="min-w-0 flex-1">
        <span className="block text-lg font-medium">{title}</span>
        <span className="block text-ink-soft">{about}</span>
      </span>
      {!disabled && <ChevronRight size={18} aria-hidden className="shrink-0 text-ink-faint" />}
    </button>
  );
}
