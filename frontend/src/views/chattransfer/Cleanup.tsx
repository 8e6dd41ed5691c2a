import { useQuery, useQueryClient } from "@tanstack/react-query";
import { Archive, ChevronDown, RotateCw, Search, Trash2 } from "lucide-react";
import { useEffect, useState } from "react";
import { failureText, report } from "../../account/reporter";
import { count } from "../../format";
import { t } from "../../i18n";
import { call, on } from "../../native";
import type {
  ArchiveItem,
  ArchiveScan,
  ArchiveCleanupReport,
  EnvCheck,
  ProjectGroup,
} from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { Answer } from "../../ui/Answer";
import { Button, IconButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { classes } from "../../ui/classes";
import { SearchField, Select } from "../../ui/fields";
import { LongList } from "../../ui/LongList";
import { Badge, Notice, type Tone } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { ask } from "../../ui/questions";
import { Row } from "../../ui/Row";
import { Empty, Loading } from "../../ui/states";
import {
  activeTime,
  fittingView,
  freedSize,
  groupName,
  keptLine,
  memoryLine,
  shortName,
  shownGroups,
  type Sorting,
  type View,
  withoutDeleted,
} from "./archives";

const scanQuery = {
  queryKey: ["scan_codex_archives"],
  queryFn: () => call("scan_codex_archives"),
  staleTime: 0,
};

/** The archived threads by project. The user can delete them one by one or together. */
export function Cleanup({ onBack }: { onBack: () => void }) {
  const scan = useQuery(scanQuery);
  const client = useQueryClient();
  const [view, setView] = useState<View>({ search: "", sorting: "size", filter: "" });
  const [progress, setProgress] = useState<{ done: number; total: number }>();
  const [deleting, setDeleting] = useState(false);
  const [outcome, setOutcome] = useState<{ text: string; tone: Tone }>();
  useLeaveGuard({ busy: deleting });
  useEffect(() => on("codex-cleanup", ({ done, total }) => setProgress({ done, total })), []);

  const remove = async (name: string, threads: readonly ArchiveItem[], isGroup: boolean) => {
    if (!(await askToDelete(name, threads, isGroup))) return;
    setDeleting(true);
    setProgress(undefined);
    setOutcome(undefined);
    try {
      const ids = threads.map(({ id }) => id);
      const result = await call("delete_codex_archives", { ids });
      // `deletedIds` lacks threads that the user has just taken out of the archive. To remove these from the
      // list, too, remove all `ids` if nothing has failed. Only forked threads stay, as Codex keeps them.
      const isWhole = !result.failed && !result.cancelled;
      const gone = isWhole ? ids.filter((id) => !result.forkedIds.includes(id)) : result.deletedIds;
      client.setQueryData<ArchiveScan>(scanQuery.queryKey, (scan) => scan && withoutDeleted(scan, gone));
      setOutcome(outcomeOf(result, threads));
    } catch (error) {
      setOutcome({ text: failureText(error, "delete_codex_archives"), tone: "danger" });
    } finally {
      setDeleting(false);
    }
  };
  const rescan = () => {
    setOutcome(undefined);
    void scan.refetch();
  };
  return (
    <Page
      title={t("cleanup.title")}
      intro={
        <>
          <p>{t("cleanup.intro")}</p>
          <p className="text-sm">{t("cleanup.subtitle")}</p>
        </>
      }
      onBack={deleting ? undefined : onBack}
      actions={
        <Button
          icon={<RotateCw size={14} aria-hidden />}
          busy={scan.isFetching}
          disabled={deleting}
          onClick={rescan}
        >
          {t("cleanup.rescan")}
        </Button>
      }
    >
      {outcome && <Notice tone={outcome.tone}>{outcome.text}</Notice>}
      {scan.isPending ? (
        <Card>
          <Loading text={t("cleanup.scanning")} />
        </Card>
      ) : (
        <Answer query={scan} failed={t("cleanup.failed")}>
          {({ env, projects, totalCount, totalBytes }) => (
            <>
              <Environment key={String(env.ready)} env={env} />
              <Card>
                {totalCount === 0 ? (
                  <Empty icon={<Archive size={20} aria-hidden />} title={t("cleanup.empty")}>
                    {t("cleanup.empty.hint")}
                  </Empty>
                ) : (
                  <>
                    <Controls projects={projects} view={fittingView(view, projects)} onChange={setView} />
                    <p className="mt-4 text-ink-soft">
                      {t("cleanup.total", { count: count(totalCount), size: freedSize(totalBytes) })}
                    </p>
                    <Groups
                      groups={shownGroups(projects, fittingView(view, projects))}
                      locked={deleting || !env.ready}
                      onDelete={remove}
                    />
                  </>
                )}
              </Card>
            </>
          )}
        </Answer>
      )}
      {deleting && (
        <div
          role="status"
          className="sticky bottom-0 flex items-center justify-between gap-4 rounded-xl border border-line bg-surface px-5 py-3 shadow-float"
        >
          {progress ? t("cleanup.deleting", progress) : t("cleanup.scanning")}
          <Button onClick={() => call("cancel_codex_cleanup")}>{t("cleanup.stop")}</Button>
        </div>
      )}
    </Page>
  );
}

function askToDelete(name: string, threads: readonly ArchiveItem[], isGroup: boolean) {
  const size = freedSize(threads.reduce((sum, { bytes }) => sum + bytes, 0));
  const memory = memoryLine(threads);
  const names = { name: shortName(name), size };
  return ask({
    title: t(isGroup ? "cleanup.confirm.group" : "cleanup.confirm.one"),
    text: (
      <div className="flex flex-col gap-3">
        <p>
          {isGroup
            ? t("cleanup.confirm.groupText", { ...names, count: threads.length })
            : t("cleanup.confirm.oneText", names)}
          {t("cleanup.confirm.forever")}
        </p>
        <Notice tone={memory.tone}>{memory.text}</Notice>
        <p>{t("cleanup.confirm.filesStay")}</p>
      </div>
    ),
    yes: t("cleanup.delete"),
    danger: true,
  });
}

function outcomeOf(
  { deleted, freedBytes, cancelled, failed, forkedIds }: ArchiveCleanupReport,
  threads: readonly ArchiveItem[],
): { text: string; tone: Tone } {
  const values = { count: deleted, size: freedSize(freedBytes) };
  const kept = keptLine(threads.filter(({ id }) => forkedIds.includes(id)));
  if (!failed)
    return {
      text: (deleted || !kept ? t(cancelled ? "cleanup.stopped" : "cleanup.done", values) : "") + kept,
      tone: kept ? "warn" : cancelled ? "neutral" : "accent",
    };
  report({
    kind: "runtime",
    message: "codex cleanup failed",
    detail: failed.detail,
    code: failed.fileGone ? "cleanup_partial_delete" : "cleanup_failed",
  });
  return { text: failed.message + (deleted ? t("cleanup.partly", values) : "") + kept, tone: "danger" };
}

/** Says whether the installed Codex can delete threads. If it can, the details are folded away at first. */
function Environment({ env }: { env: EnvCheck }) {
  const [open, setOpen] = useState(!env.ready);
  const tool = env.codexBundled ? "cleanup.tool.bundled" : "cleanup.tool.separate";
  const version = env.codexVersion ?? t("cleanup.version.unknown");
  const facts = [
    [t("cleanup.tool"), t(env.codexBin ? tool : "cleanup.tool.missing")],
    [
      t("cleanup.version"),
      env.codexVersion && !env.versionOk
        ? t("cleanup.version.tooOld", { version, min: env.minVersion })
        : version,
    ],
    [t("cleanup.folder"), t(env.archiveReadable ? "cleanup.folder.readable" : "cleanup.folder.unreadable")],
  ] as const;
  return (
    <Notice tone={env.ready ? "accent" : "warn"}>
      <button
        type="button"
        aria-expanded={open}
        className="flex w-full items-center justify-between gap-2 text-left font-medium"
        onClick={() => setOpen(!open)}
      >
        {t(env.ready ? "cleanup.ready" : "cleanup.notReady")}
        <ChevronDown
          size={16}
          aria-hidden
          className={classes("transition-transform", open && "rotate-180")}
        />
      </button>
      {open && (
        <dl className="mt-2 grid grid-cols-[auto_1fr] gap-x-6 gap-y-1 text-sm text-ink">
          {facts.map(([name, value]) => (
            <div key={name} className="contents">
              <dt className="text-ink-soft">{name}</dt>
              <dd>{value}</dd>
            </div>
          ))}
          {env.notice && <dd className="col-span-2 mt-1">{env.notice}</dd>}
        </dl>
      )}
    </Notice>
  );
}

interface ControlsProps {
  projects: readonly ProjectGroup[];
  view: View;
  onChange: (view: View) => void;
}

function Controls({ projects, view, onChange }: ControlsProps) {
  const sortings: Sorting[] = ["size", "recent", "name"];
  const named = projects.filter(({ kind, cwd }) => kind === "project" && cwd);
  return (
    <div className="flex items-end gap-3">
      <SearchField
        className="min-w-0 flex-1"
        label={t("cleanup.search")}
        value={view.search}
        onChange={(search) => onChange({ ...view, search })}
      />
      <Select
        bare
        className="w-36"
        label={t("cleanup.sort")}
        value={view.sorting}
        options={sortings.map((value) => ({ value, label: t(`cleanup.sort.${value}`) }))}
        onChange={(sorting) => onChange({ ...view, sorting })}
      />
      <Select
        bare
        className="w-44"
        label={t("cleanup.filter")}
        value={view.filter}
        options={[
          { value: "", label: t("cleanup.filter.all") },
          ...named.map((group) => ({ value: `p:${group.cwd}`, label: groupName(group) })),
          { value: "k:temporary", label: t("transfer.group.temporary") },
          { value: "k:folder", label: t("cleanup.filter.folder") },
        ]}
        onChange={(filter) => onChange({ ...view, filter })}
      />
    </div>
  );
}

interface GroupsProps {
  groups: readonly ProjectGroup[];
  /** Nothing can be deleted at the moment. */
  locked: boolean;
  onDelete: (name: string, threads: readonly ArchiveItem[], isGroup: boolean) => void;
}

function Groups({ groups, locked, onDelete }: GroupsProps) {
  if (!groups.length)
    return <Empty icon={<Search size={20} aria-hidden />} title={t("cleanup.nothingFits")} />;
  return (
    <LongList itemHeight={54} className="flow-root">
      {groups.flatMap((group) => [
        <GroupHead key={`group ${group.cwd}`} group={group} locked={locked} onDelete={onDelete} />,
        ...group.sessions.map((thread) => (
          <ArchivedThread key={thread.id} thread={thread} locked={locked} onDelete={onDelete} />
        )),
      ])}
    </LongList>
  );
}

function GroupHead({ group, locked, onDelete }: Omit<GroupsProps, "groups"> & { group: ProjectGroup }) {
  const { kind, exists, displayCwd, projectName, totalBytes, sessions } = group;
  const name = groupName(group);
  return (
    <li className="mt-4 flex items-center gap-2 border-t border-line pt-3 text-sm text-ink-faint">
      <h3 className="truncate text-base text-ink">{name}</h3>
      {kind === "temporary" && <Tag text={t("transfer.group.temporary")} hint={t("cleanup.tempDir.hint")} />}
      {kind === "project" && !exists && (
        <Tag tone="warn" text={t("cleanup.gone")} hint={t("cleanup.gone.hint")} />
      )}
      {projectName && <span className="truncate">{displayCwd}</span>}
      <span className="ml-auto shrink-0">
        {t("transfer.group.count", { n: sessions.length })} · {freedSize(totalBytes)}
      </span>
      <Button look="quiet" disabled={locked} onClick={() => onDelete(name, sessions, true)}>
        {t("cleanup.deleteGroup")}
      </Button>
    </li>
  );
}

interface ArchivedThreadProps extends Omit<GroupsProps, "groups"> {
  thread: ArchiveItem;
}

function ArchivedThread({ thread, locked, onDelete }: ArchivedThreadProps) {
  const { title, lastActiveMs, memory, bytes } = thread;
  const name = title || t("cleanup.untitled");
  return (
    <li>
      <Row label={name} hint={activeTime(lastActiveMs)}>
        {memory === "pending" && (
          <Tag tone="warn" text={t("cleanup.memory.pending")} hint={t("cleanup.memory.pending.hint")} />
        )}
        {memory === "merged" && (
          <Tag text={t("cleanup.memory.merged")} hint={t("cleanup.memory.merged.hint")} />
        )}
        <span className="w-16 text-right text-sm text-ink-faint tabular-nums">{freedSize(bytes)}</span>
        <IconButton
          label={t("cleanup.deleteOne", { name })}
          disabled={locked}
          icon={<Trash2 size={16} aria-hidden />}
          onClick={() => onDelete(name, [thread], false)}
        />
      </Row>
    </li>
  );
}

const Tag = ({ text, hint, tone }: { text: string; hint: string; tone?: Tone }) => (
  <span title={hint}>
    <Badge tone={tone}>{text}</Badge>
  </span>
);
