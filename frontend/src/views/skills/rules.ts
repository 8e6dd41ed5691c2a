import { t } from "../../i18n";
import type {
  SkillHubCatalogItem as Skill,
  SkillHubCatalogQuery,
  SkillHubCategory,
  SkillHubManagedInstall,
  SkillState,
} from "../../native/contract";

// ---- Filters

export const sorts = ["score", "curated_score", "rank", "downloads", "stars", "updated_at"] as const;

export interface Filters {
  sort: (typeof sorts)[number];
  source: "all" | "clawhub" | "community";
  /** A category's key, or "all". */
  category: string;
  apiKey: "all" | "required" | "none";
  page: number;
}

export const noFilters: Filters = { sort: "score", source: "all", category: "all", apiKey: "all", page: 1 };

export const pageSize = 20;
export const pagesOf = (total: number) => Math.max(1, Math.ceil(total / pageSize));

/** Returns the filters with `change` applied. Any change of a filter leads back to the first page. */
export function changed(filters: Filters, change: Partial<Filters>): Filters {
  const next = { ...filters, page: 1, ...change };
  // Sorted by `curated_score` or `rank`, the marketplace lists hardly any paid skills. So sort
  // those by score.
  const curated = next.sort === "curated_score" || next.sort === "rank";
  return change.category === "pay-skill" && curated ? { ...next, sort: "score" } : next;
}

const unlessAll = (value: string) => (value === "all" ? null : value);

export const queryOf = ({ sort, page, ...filters }: Filters, keyword: string): SkillHubCatalogQuery => ({
  keyword: keyword || null,
  category: unlessAll(filters.category),
  source: unlessAll(filters.source),
  apiKey: unlessAll(filters.apiKey),
  sortBy: sort,
  page,
  pageSize,
});

export function matches({ displayName, summary, id }: Skill, search: string) {
  const wanted = search.trim().toLowerCase();
  return [displayName, summary, id].some((text) => text.toLowerCase().includes(wanted));
}

// ---- A skill and its state

export interface Shown {
  skill: Skill;
  /** Whether the skill is installed, up to date or changed. Undefined if that isn't known. */
  state?: SkillState;
  /** Undefined if the skill isn't installed. */
  install?: SkillHubManagedInstall;
}

export const isPresent = (state?: SkillState) =>
  state !== undefined && state !== "not_installed" && state !== "path_conflict";

/**
 * Returns how the user can get the skill. "incomplete": the marketplace lacks what is needed to install it.
 */
export function offerOf({ skill, state }: Shown): "install" | "update" | "incomplete" | null {
  if (state === "local") return null;
  if (!skill.installable) return "incomplete";
  if (state === "not_installed") return "install";
  return state === "update_available" ? "update" : null;
}

export const mayRemove = ({ state, install }: Shown) => install?.managed === true && isPresent(state);

/** Returns "@publisher/id", or only the id if the skill has no publisher. */
export function publisherLine({ publisherHandle, publisherName, id }: Skill) {
  const publisher = publisherHandle || publisherName;
  return publisher ? `@${publisher}/${id}` : id;
}

export function categoryOf({ skill, install }: Shown, categories: SkillHubCategory[]) {
  if (!skill.source) return t(install?.managed ? "skills.managedHere" : "skills.state.local");
  return categories.find(({ key }) => key === skill.category)?.name ?? skill.category;
}

const compactCount = new Intl.NumberFormat("zh-CN", { notation: "compact", maximumFractionDigits: 1 });

/** Formats a number as "980" or "1.2万". */
export const compact = (count: number) => compactCount.format(count);

/** Formats the number of skills as "980", "1.0 千" or "2.3 万". */
export function totalText(total: number) {
  if (total >= 10_000) return t("skills.tenThousands", { count: (total / 10_000).toFixed(1) });
  return total >= 1_000 ? t("skills.thousands", { count: (total / 1_000).toFixed(1) }) : String(total);
}
