import type { UseQueryResult } from "@tanstack/react-query";
import { MessagesSquare, RotateCw, Search } from "lucide-react";
import { useEffect, useState } from "react";
import { t } from "../../i18n";
import type { TransferThread } from "../../native/contract";
import { Answer } from "../../ui/Answer";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { SearchField } from "../../ui/fields";
import { LongList } from "../../ui/LongList";
import { Badge, Notice } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { Spinner } from "../../ui/Spinner";
import { Empty } from "../../ui/states";
import { groupTitle, threadGroups, type ThreadGroup, transferSize, transferTime } from "./rules";

interface Props {
  threads: UseQueryResult<TransferThread[]>;
  failure?: string;
  /** The ids of the threads that are selected at first. */
  chosen: readonly string[];
  onNext: (threads: TransferThread[]) => void;
  onBack: () => void;
}

/** Lets the user select the threads to send to the phone. */
export function Selection({ threads, failure, onNext, onBack, ...props }: Props) {
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set(props.chosen));
  const [search, setSearch] = useState("");
  const { refetch } = threads;
  useEffect(() => {
    const read = () => void refetch();
    read();
    window.addEventListener("focus", read);
    return () => window.removeEventListener("focus", read);
  }, [refetch]);

  const tick = (ids: readonly string[], on: boolean) =>
    setChosen((before) => {
      const after = new Set(before);
      for (const id of ids) on ? after.add(id) : after.delete(id);
      return after;
    });
  const groups = threadGroups(threads.data ?? [], search);
  const visible = groups.flatMap((group) => group.threads.map(({ id }) => id));
  const all = visible.length > 0 && visible.every((id) => chosen.has(id));
  const selected = threads.data?.filter(({ id }) => chosen.has(id)) ?? [];
  const size = transferSize(selected.reduce((sum, { bytes }) => sum + bytes, 0));
  return (
    <Page title={t("transfer.select.title")} intro={t("transfer.select.about")} onBack={onBack}>
      {failure && <Notice tone="danger">{failure}</Notice>}
      <Card>
        <div className="mb-2 flex items-center gap-3">
          <label className="flex shrink-0 items-center gap-2.5">
            <input
              type="checkbox"
              className="size-4 accent-accent"
              checked={all}
              disabled={!visible.length}
              onChange={() => tick(visible, !all)}
            />
            {t("transfer.select.all")}
          </label>
          <SearchField
            className="ml-auto w-64"
            label={t("transfer.select.search")}
            value={search}
            onChange={setSearch}
          />
          <IconButton
            label={t("transfer.select.refresh")}
            disabled={threads.isFetching}
            icon={threads.isFetching ? <Spinner /> : <RotateCw size={16} aria-hidden />}
            onClick={() => refetch()}
          />
        </div>
        <Answer query={threads} failed={t("transfer.listFailed")}>
          {() =>
            groups.length ? (
              <LongList itemHeight={36} className="flow-root">
                {groups.flatMap((group) => [
                  <GroupHead key={`group ${group.key}`} group={group} />,
                  ...group.threads.map((thread) => (
                    <Thread key={thread.id} thread={thread} chosen={chosen.has(thread.id)} onTick={tick} />
                  )),
                ])}
              </LongList>
            ) : (
              <Empty
                icon={search ? <Search size={20} aria-hidden /> : <MessagesSquare size={20} aria-hidden />}
                title={t("transfer.select.none")}
              />
            )
          }
        </Answer>
      </Card>
      <div className="sticky bottom-0 flex items-center justify-between gap-4 rounded-xl border border-line bg-surface px-5 py-3 shadow-float">
        <span title={t("transfer.sourceSizeHint")}>
          {t("transfer.select.chosen", { count: selected.length, size })}
        </span>
        <Button look="primary" disabled={!selected.length} onClick={() => onNext(selected)}>
          {t("transfer.select.next")}
        </Button>
      </div>
    </Page>
  );
}

function GroupHead({ group }: { group: ThreadGroup }) {
  const { groupKind, projectName, groupDisplayCwd } = group.threads[0]!;
  return (
    <li className="mt-1 flex items-center gap-2 border-t border-line pt-3 text-sm text-ink-faint">
      <h3 className="truncate text-ink">{groupTitle(group)}</h3>
      {groupKind === "temporary" && (
        <span title={t("cleanup.tempDir.hint")}>
          <Badge>{t("transfer.group.temporary")}</Badge>
        </span>
      )}
      {projectName && <span className="truncate">{groupDisplayCwd}</span>}
      <span className="ml-auto shrink-0">
        {t("transfer.group.count", { n: group.threads.length })} · {transferSize(group.bytes)}
      </span>
    </li>
  );
}

interface ThreadProps {
  thread: TransferThread;
  chosen: boolean;
  onTick: (ids: readonly string[], on: boolean) => void;
}

function Thread({ thread: { id, title, recencyAt, bytes }, chosen, onTick }: ThreadProps) {
  return (
    <li>
      <label className="-mx-2 flex min-h-9 items-center gap-2.5 rounded-lg px-2 hover:bg-sunken">
        <input
          type="checkbox"
          className="size-4 shrink-0 accent-accent"
          checked={chosen}
          onChange={(event) => onTick([id], event.target.checked)}
        />
        <span className="min-w-0 flex-1 truncate">{title}</span>
        <span className="shrink-0 text-sm text-ink-faint tabular-nums">{transferTime(recencyAt)}</span>
        <span className="w-18 shrink-0 text-right text-sm text-ink-faint tabular-nums">
          {transferSize(bytes)}
        </span>
      </label>
    </li>
  );
}
