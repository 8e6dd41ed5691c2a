import { Copy, ScrollText } from "lucide-react";
import { memo, useLayoutEffect, useRef, useState } from "react";
import { appVersion } from "../../account/transport";
import { t } from "../../i18n";
import { call } from "../../native";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { classes } from "../../ui/classes";
import { copyText } from "../../ui/copy";
import { Empty } from "../../ui/states";
import { useWatched } from "../../watched";
import { activity, type LogEntry, type LogKind, problems } from "../../zelvo/log";
import {
  allEntries,
  dateOf,
  detailText,
  headline,
  reportText,
  sections,
  type Situation,
  stateText,
  timeText,
} from "./rules";

const dots: Record<LogKind, string> = {
  connect: "bg-accent",
  done: "bg-accent",
  approve: "bg-accent",
  task: "bg-ink-soft",
  progress: "bg-ink-soft",
  info: "bg-ink-faint",
  disconnect: "bg-warn",
  deny: "bg-warn",
  error: "bg-danger",
};

/** The log of phones and their tasks, for the user and for support. */
export function LogCard({ now }: { now: Situation }) {
  const entries = allEntries(useWatched(activity), useWatched(problems));
  const newest = entries.at(-1);
  const atWork = newest?.kind === "task" || newest?.kind === "progress";
  const [copying, setCopying] = useState(false);
  const list = useRef<HTMLOListElement>(null);
  useLayoutEffect(() => {
    if (list.current) list.current.scrollTop = list.current.scrollHeight;
  }, [newest?.id]);

  const copy = async () => {
    setCopying(true);
    const [link, store] = await Promise.all([
      call("p2p_status").catch(() => null),
      call("zelvo_diagnostics").catch(() => null),
    ]);
    const report = {
      version: appVersion,
      headline: headline(link, now.service === "on"),
      sections: sections({ ...now, link }, t(stateText(now))),
      link,
      store,
      entries,
    };
    await copyText(reportText(report), undefined, t("remote.log.copyFailed"));
    setCopying(false);
  };

  return (
    <Card
      title={t("remote.log")}
      action={
        <Button look="quiet" icon={<Copy size={15} aria-hidden />} busy={copying} onClick={() => void copy()}>
          {t(copying ? "remote.log.collecting" : "remote.log.copy")}
        </Button>
      }
    >
      {entries.length === 0 ? (
        <Empty icon={<ScrollText size={20} aria-hidden />} title={t("remote.log.none")}>
          {t("remote.log.noneText")}
        </Empty>
      ) : (
        <ol
          ref={list}
          tabIndex={0}
          aria-label={t("remote.log")}
          className="-mx-5 max-h-72 overflow-y-auto px-5 text-sm"
        >
          {entries.map((entry, index) => (
            <Line
              key={entry.id}
              entry={entry}
              beginsDay={index === 0 || dateOf(entries[index - 1]!.ts) !== dateOf(entry.ts)}
              atWork={atWork && entry === newest}
            />
          ))}
        </ol>
      )}
      <p className="mt-3 text-sm text-ink-faint">{t("remote.log.note")}</p>
    </Card>
  );
}

interface LineProps {
  entry: LogEntry;
  beginsDay: boolean;
  atWork: boolean;
}

/** `memo` draws each line only once. There can be hundreds, and dozens may arrive at a time. */
const Line = memo(({ entry: { ts, kind, text, detail }, beginsDay, atWork }: LineProps) => (
  <>
    {beginsDay && <li className="py-1.5 text-center text-ink-faint">{dateOf(ts)}</li>}
    <li className="flex items-baseline gap-2.5 py-1 select-text">
      <time className="shrink-0 text-ink-faint tabular-nums">{timeText(ts)}</time>
      <span
        aria-hidden
        className={classes(
          "size-1.5 shrink-0 -translate-y-0.5 rounded-full",
          dots[kind],
          atWork && "motion-safe:animate-pulse",
        )}
      />
      <span className="min-w-0">
        {text}
        {detail && <span className="block break-words text-ink-faint">{detailText(detail)}</span>}
      </span>
    </li>
  </>
));
