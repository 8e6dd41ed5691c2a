import { t } from "../../i18n";
import type { ArchiveItem, ArchiveScan, ProjectGroup } from "../../native/contract";

const KiB = 1024;
const MiB = KiB * KiB;
const GiB = MiB * KiB;

/** Formats the size of deleted threads, which needn't be exact. */
export function freedSize(bytes: number): string {
  if (bytes <= 0) return "0 B";
  if (bytes < KiB) return `${bytes} B`;
  if (bytes < MiB) return `${(bytes / KiB).toFixed(0)} KB`;
  return bytes < GiB ? `${(bytes / MiB).toFixed(0)} MB` : `${(bytes / GiB).toFixed(2)} GB`;
}

/** Formats a time as "2026年3月7日 14:05". */
export function activeTime(ms: number): string {
  const at = new Date(ms);
  const time = [at.getHours(), at.getMinutes()].map((part) => String(part).padStart(2, "0")).join(":");
  return t("sessions.at", { year: at.getFullYear(), month: at.getMonth() + 1, day: at.getDate(), time });
}

const bytesOf = (threads: readonly ArchiveItem[]) => threads.reduce((sum, { bytes }) => sum + bytes, 0);

const withThreads = (group: ProjectGroup, threads: ArchiveItem[]): ProjectGroup => ({
  ...group,
  sessions: threads,
  totalBytes: bytesOf(threads),
});

/** Returns `scan`, the list of archived threads, without those that were deleted. */
export function withoutDeleted(scan: ArchiveScan, ids: readonly string[]): ArchiveScan {
  const gone = new Set(ids);
  const projects = scan.projects
    .map((group) =>
      withThreads(
        group,
        group.sessions.filter(({ id }) => !gone.has(id)),
      ),
    )
    .filter(({ sessions }) => sessions.length);
  return {
    ...scan,
    projects,
    totalCount: projects.reduce((sum, { sessions }) => sum + sessions.length, 0),
    totalBytes: projects.reduce((sum, { totalBytes }) => sum + totalBytes, 0),
  };
}

// ---- What the list shows

export function groupName({ kind, projectName, displayCwd }: ProjectGroup): string {
  if (kind === "temporary") return t("transfer.group.temporary");
  return projectName ?? displayCwd ?? t("transfer.group.unknown");
}

export type Sorting = "size" | "recent" | "name";
export interface View {
  search: string;
  sorting: Sorting;
  /**
   * Which threads to show: "" for all, "p:/home/ann/shop" for a project, "k:temporary" for a kind of folder.
   */
  filter: string;
}

/** Removes a filter that selects a project without any threads left. Otherwise returns the view unchanged. */
export function fittingView(view: View, projects: readonly ProjectGroup[]): View {
  const isThere = projects.some(({ cwd }) => view.filter === `p:${cwd}`);
  return isThere || !view.filter.startsWith("p:") ? view : { ...view, filter: "" };
}

const newest = ({ sessions }: ProjectGroup) => Math.max(...sessions.map(({ lastActiveMs }) => lastActiveMs));
const sortName = ({ projectName, displayCwd }: ProjectGroup) =>
  projectName ?? displayCwd?.split("/").at(-1) ?? "";
const compare = (a: string, b: string) => a.localeCompare(b, "zh");

const orders: Record<Sorting, (a: ProjectGroup, b: ProjectGroup) => number> = {
  size: (a, b) => b.totalBytes - a.totalBytes,
  recent: (a, b) => newest(b) - newest(a),
  name: (a, b) => compare(sortName(a), sortName(b)) || compare(a.displayCwd ?? "", b.displayCwd ?? ""),
};

/**
 * Returns the projects that match the filter and the search. If the search doesn't match a project's name,
 * only the matching threads of that project are included.
 */
export function shownGroups(projects: readonly ProjectGroup[], { search, sorting, filter }: View) {
  const words = search.trim().toLowerCase();
  const fits = (text: string | null) => !!text?.toLowerCase().includes(words);
  return projects
    .filter(
      ({ kind, cwd }) => !filter || filter === `k:${kind}` || (kind === "project" && filter === `p:${cwd}`),
    )
    .map((group) =>
      !words || fits(group.projectName) || fits(group.displayCwd)
        ? group
        : withThreads(
            group,
            group.sessions.filter(({ title }) => fits(title)),
          ),
    )
    .filter(({ sessions }) => sessions.length)
    .sort(orders[sorting]);
}

/** Says what Codex's long-term memory will lack if these threads are deleted. */
export function memoryLine(threads: readonly ArchiveItem[]): {
  text: string;
  tone: "warn" | "accent" | "neutral";
} {
  const count = (state: ArchiveItem["memory"]) => threads.filter(({ memory }) => memory === state).length;
  const pending = count("pending");
  if (pending) return { text: t("cleanup.confirm.memoryPending", { n: pending }), tone: "warn" };
  if (count("unknown")) return { text: t("cleanup.confirm.memoryUnknown"), tone: "neutral" };
  const merged = count("merged");
  if (!merged) return { text: t("cleanup.confirm.memoryNone"), tone: "neutral" };
  if (merged < threads.length)
    return { text: t("cleanup.confirm.memoryMixed", { n: merged }), tone: "neutral" };
  return { text: t("cleanup.confirm.memoryMerged"), tone: "accent" };
}

/** Names the threads that Codex has kept because other threads were forked from them. */
export function keptLine(forked: readonly ArchiveItem[]): string {
  if (!forked.length) return "";
  const names = forked.slice(0, 5).map(({ title }) => `「${shortName(title || t("cleanup.untitled"))}」`);
  return t("cleanup.forked", {
    count: forked.length,
    names: names.join("、") + (forked.length > names.length ? "……" : ""),
  });
}

export const shortName = (name: string) =>
  [...name].length > 40 ? `${[...name].slice(0, 40).join("")}...` : name;
