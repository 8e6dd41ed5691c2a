import {
  CircleAlert,
  CircleCheck,
  CircleDot,
  CircleMinus,
  Copy,
  type LucideIcon,
  ScrollText,
} from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { t } from "../../i18n";
import { on } from "../../native";
import type { OperationLog } from "../../native/contract";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { classes } from "../../ui/classes";
import { copyText } from "../../ui/copy";
import { Empty } from "../../ui/states";
import { keyOf, type Level, levelOf, linesOf, logText, merged } from "./rules";

const looks: Record<Level, { colour: string; Icon: LucideIcon }> = {
  error: { colour: "text-danger", Icon: CircleAlert },
  warning: { colour: "text-warn", Icon: CircleMinus },
  success: { colour: "text-accent", Icon: CircleCheck },
  info: { colour: "text-ink-faint", Icon: CircleDot },
};

/** The log of what other programs have done with the `korvel` command. The newest entry is at the end. */
export function LogCard({ entries }: { entries: OperationLog[] }) {
  const [heard, setHeard] = useState<OperationLog[]>([]);
  useEffect(() => on("desktop-cli-log", (entry) => setHeard((known) => merged(known, [entry]))), []);
  const all = merged(entries, heard);

  // Scroll to a new entry, unless the user is reading further up.
  const newest = all.length > 0 && keyOf(all.at(-1)!);
  const list = useRef<HTMLOListElement>(null);
  const atEnd = useRef(true);
  useLayoutEffect(() => {
    if (atEnd.current && list.current) list.current.scrollTop = list.current.scrollHeight;
  }, [newest]);

  return (
    <Card
      title={t("cli.tasks")}
      action={
        all.length > 0 && (
          <Button
            look="quiet"
            icon={<Copy size={15} aria-hidden />}
            onClick={() => void copyText(logText(all))}
          >
            {t("cli.copyLogs")}
          </Button>
        )
      }
    >
      {all.length === 0 ? (
        <Empty icon={<ScrollText size={20} aria-hidden />} title={t("cli.tasksNone")}>
          {t("cli.tasksNoneText")}
        </Empty>
      ) : (
        <ol
          ref={list}
          tabIndex={0}
          aria-label={t("cli.tasks")}
          onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) =>
            (atEnd.current = scrollTop + clientHeight > scrollHeight - 8)
          }
          className="-mx-5 -mb-5 max-h-80 divide-y divide-line overflow-y-auto px-5 pb-2"
        >
          {all.map((entry) => (
            <Entry key={keyOf(entry)} entry={entry} />
          ))}
        </ol>
      )}
    </Card>
  );
}

function Entry({ entry }: { entry: OperationLog }) {
  const { time, text, details } = linesOf(entry);
  const { colour, Icon } = looks[levelOf(entry)];
  return (
    <li className="flex items-start gap-2.5 py-2">
      <Icon size={15} aria-hidden className={classes("mt-1 shrink-0", colour)} />
      <div className="min-w-0 flex-1 select-text">
        {text}
        {details && <div className="text-sm break-all text-ink-faint">{details}</div>}
      </div>
      <time className="shrink-0 text-sm text-ink-faint tabular-nums">{time}</time>
    </li>
  );
}
