import { ChevronLeft, ChevronRight, SearchX } from "lucide-react";
import type { ReactNode } from "react";
import { count } from "../../format";
import { t } from "../../i18n";
import type { SkillHubCatalogItem as Skill, SkillHubCategory } from "../../native/contract";
import { textOf } from "../../problem";
import { Button } from "../../ui/Button";
import { Select } from "../../ui/fields";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { Empty, Failed } from "../../ui/states";
import type { useMarket } from "./data";
import { changed, type Filters, pageSize, pagesOf, sorts } from "./rules";
import { SkillList, SkillPlaceholders } from "./SkillCard";

const sortOptions = sorts.map((value) => ({ value, label: t(`skills.sort.${value}`) }));
const sources = (["all", "clawhub", "community"] as const).map((value) => ({
  value,
  label: t(`skills.from.${value}`),
}));
const apiKeys = (["all", "required", "none"] as const).map((value) => ({
  value,
  label: t(`skills.apiKey.${value}`),
}));

interface FilterProps {
  filters: Filters;
  categories: SkillHubCategory[];
  onChange: (filters: Filters) => void;
}

export function MarketFilters({ filters, categories, onChange }: FilterProps) {
  const set = (change: Partial<Filters>) => onChange(changed(filters, change));
  const all = { value: "all", label: t("skills.category.all") };
  const categoryOptions = [all, ...categories.map(({ key, name }) => ({ value: key, label: name }))];
  return (
    <div className="flex flex-wrap items-center gap-2">
      <SegmentedControl
        label={t("skills.sort")}
        value={filters.sort}
        options={sortOptions}
        onChange={(sort) => set({ sort })}
      />
      <div className="ml-auto flex flex-wrap gap-2">
        <Select
          bare
          label={t("skills.category")}
          value={filters.category}
          options={categoryOptions}
          onChange={(category) => set({ category })}
        />
        <Select
          bare
          label={t("skills.from")}
          value={filters.source}
          options={sources}
          onChange={(source) => set({ source })}
        />
        <Select
          bare
          label={t("skills.apiKey")}
          value={filters.apiKey}
          options={apiKeys}
          onChange={(apiKey) => set({ apiKey })}
        />
      </div>
    </div>
  );
}

interface MarketProps {
  market: ReturnType<typeof useMarket>;
  filters: Filters;
  onChange: (filters: Filters) => void;
  /** Resets the filters and empties the search field. */
  onShowAll: () => void;
  onRetry: () => void;
  card: (skill: Skill) => ReactNode;
}

export function Market({ market, filters, onChange, onShowAll, onRetry, card }: MarketProps) {
  const { catalog, categories, status } = market;
  const error = catalog.error ?? status.error;
  if (error) {
    const title = t(catalog.error ? "skills.catalogFailed" : "skills.statusFailed");
    return <Failed title={title} reason={textOf(error)} onRetry={onRetry} />;
  }
  if (!catalog.data || categories.isPending) return <SkillPlaceholders />;
  const { skills, total } = catalog.data;
  if (!total)
    return (
      <Empty
        icon={<SearchX size={20} aria-hidden />}
        title={t("skills.noMatch")}
        action={<Button onClick={onShowAll}>{t("skills.showAll")}</Button>}
      >
        {t("skills.noMatchText")}
      </Empty>
    );
  return (
    <>
      <SkillList stale={catalog.isPlaceholderData}>{skills.map(card)}</SkillList>
      {total > pageSize && (
        <Pager
          waits={catalog.isPlaceholderData}
          page={filters.page}
          total={total}
          onChange={(page) => onChange({ ...filters, page })}
        />
      )}
    </>
  );
}

interface PagerProps {
  /** The next page is still being loaded. */
  waits: boolean;
  page: number;
  total: number;
  onChange: (page: number) => void;
}

function Pager({ waits, page, total, onChange }: PagerProps) {
  const pages = pagesOf(total);
  return (
    <nav className="flex items-center justify-center gap-4 py-2">
      <Button
        icon={<ChevronLeft size={14} aria-hidden />}
        disabled={waits || page <= 1}
        onClick={() => onChange(page - 1)}
      >
        {t("skills.previous")}
      </Button>
      <div className="text-ink-soft tabular-nums">
        {t("skills.page", { page, pages, total: count(total) })}
      </div>
      <Button disabled={waits || page >= pages} onClick={() => onChange(page + 1)}>
        {t("skills.next")}
        <ChevronRight size={14} aria-hidden />
      </Button>
    </nav>
  );
}
