import { t } from "../../i18n";
import type { ImportOutcome, ImportReport, TransferThread } from "../../native/contract";

const KiB = 1024;
const MiB = KiB * KiB;
const GiB = MiB * KiB;

/** Formats the size of threads. Kilobytes are rounded up, so that a small thread doesn't seem empty. */
export function transferSize(bytes: number): string {
  if (bytes < KiB) return `${bytes} B`;
  if (bytes < MiB) return `${Math.ceil(bytes / KiB)} KB`;
  return bytes < GiB ? `${(bytes / MiB).toFixed(1)} MB` : `${(bytes / GiB).toFixed(2)} GB`;
}

const two = (value: number) => String(value).padStart(2, "0");

/** Formats a time as "2026/03/07 14:05". */
export function transferTime(ms: number): string {
  const at = new Date(ms);
  const day = [at.getFullYear(), two(at.getMonth() + 1), two(at.getDate())].join("/");
  return `${day} ${two(at.getHours())}:${two(at.getMinutes())}`;
}

/** Returns how many minutes the QR code for a transfer is still valid, but at least 1. */
export const minutesLeft = (expiresAt: number, now: number) =>
  Math.max(1, Math.ceil((expiresAt - now) / 60_000));

// ---- The threads that can be sent

export interface ThreadGroup {
  key: string | null;
  threads: TransferThread[];
  bytes: number;
}

const holds = (text: string | null, words: string) => !!text && text.toLowerCase().includes(words);

/** Returns the threads that match the search, grouped by project, in the order of Codex's side bar. */
export function threadGroups(threads: readonly TransferThread[], search: string): ThreadGroup[] {
  const words = search.trim().toLowerCase();
  const groups = new Map<string | null, ThreadGroup>();
  for (const thread of threads) {
    const { title, preview, projectName, groupDisplayCwd } = thread;
    if (words && ![title, preview, projectName, groupDisplayCwd].some((text) => holds(text, words))) continue;
    const key = thread.groupCwd;
    const group = groups.get(key) ?? { key, threads: [], bytes: 0 };
    group.threads.push(thread);
    group.bytes += thread.bytes;
    groups.set(key, group);
  }
  const order = ({ threads }: ThreadGroup) => threads[0]!.projectOrder ?? Infinity;
  const newest = ({ threads }: ThreadGroup) => threads[0]!.recencyAt;
  for (const { threads } of groups.values()) threads.sort((a, b) => b.recencyAt - a.recencyAt);
  // For two groups without an order, Infinity - Infinity is NaN, so their latest threads decide.
  return [...groups.values()].sort((a, b) => order(a) - order(b) || newest(b) - newest(a));
}

export function groupTitle({ threads }: ThreadGroup): string {
  const { groupKind, projectName, groupDisplayCwd } = threads[0]!;
  if (groupKind === "temporary") return t("transfer.group.temporary");
  return projectName ?? groupDisplayCwd ?? t("transfer.group.unknown");
}

// ---- The results of imports

/** Returns a summary like "已新增 2 条；内容相同，无需重复导入 1 条". */
export function resultsSummary(reports: readonly ImportReport[]): string {
  const counts = new Map<ImportOutcome, number>();
  for (const { outcome } of reports) counts.set(outcome, (counts.get(outcome) ?? 0) + 1);
  return [...counts]
    .map(([outcome, count]) => t("transfer.results.part", { label: t(`transfer.${outcome}`), count }))
    .join("；");
}
