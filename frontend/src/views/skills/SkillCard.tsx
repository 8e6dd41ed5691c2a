import { Download, Star } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../../i18n";
import type { SkillHubCategory } from "../../native/contract";
import { classes } from "../../ui/classes";
import { LongList } from "../../ui/LongList";
import { Badge } from "../../ui/Notice";
import { Icon, Publisher, StateBadge, StateHint } from "./parts";
import { categoryOf, compact, type Shown } from "./rules";

interface Props {
  shown: Shown;
  categories: SkillHubCategory[];
  /** Why the last action with this skill failed. */
  failure: string | null;
  onOpen: () => void;
  /** The card's buttons. */
  children: ReactNode;
}

const card =
  "relative flex flex-col gap-2.5 rounded-xl border border-line bg-surface p-4 transition-colors hover:border-line-strong";

const grid = "grid grid-cols-[repeat(auto-fill,minmax(20rem,1fr))] gap-3";

/** A skill in a list. A click on the card, except on its buttons, opens the skill's details. */
export function SkillCard({ shown, categories, failure, onOpen, children }: Props) {
  const { skill } = shown;
  const category = categoryOf(shown, categories);
  return (
    <li className={card}>
      <div className="flex gap-3">
        <Icon url={skill.iconUrl} />
        <div className="min-w-0 flex-1">
          <div className="flex items-center gap-2">
            <h3 className="min-w-0">
              <button
                type="button"
                onClick={onOpen}
                className="block max-w-full truncate after:absolute after:inset-0 after:rounded-xl"
              >
                {skill.displayName}
              </button>
            </h3>
            <StateBadge {...shown} />
            {skill.requiresApiKey && <Badge>{t("skills.needsApiKey")}</Badge>}
          </div>
          <Publisher skill={skill} />
        </div>
      </div>
      <p className="line-clamp-2 text-ink-soft">{skill.summary.trim() || t("skills.noSummary")}</p>
      <StateHint {...shown} />
      <div className="mt-auto flex min-h-8 items-center gap-3 text-sm text-ink-faint">
        {failure ? (
          // Show the failure in place of the category, downloads and stars, so that the card doesn't grow.
          // The skill's dialog shows the whole text.
          <p role="alert" className="line-clamp-2 leading-4 text-danger">
            {failure}
          </p>
        ) : (
          <>
            <span className="truncate">{category}</span>
            {skill.source && (
              <>
                <Figure
                  icon={<Download size={13} aria-hidden />}
                  text={t("skills.downloads", { count: compact(skill.downloads) })}
                >
                  {compact(skill.downloads)}
                </Figure>
                <Figure
                  icon={<Star size={13} aria-hidden />}
                  text={t("skills.stars", { count: compact(skill.stars) })}
                >
                  {compact(skill.stars)}
                </Figure>
              </>
            )}
          </>
        )}
        <div className="relative z-1 ml-auto flex shrink-0 items-center gap-1.5">{children}</div>
      </div>
    </li>
  );
}

const Figure = ({ icon, text, children }: { icon: ReactNode; text: string; children: string }) => (
  <span title={text} aria-label={text} className="flex shrink-0 items-center gap-1 tabular-nums">
    {icon}
    {children}
  </span>
);

interface ListProps {
  /** The list is outdated, and a new one is being loaded. */
  stale?: boolean;
  children: ReactNode[];
}

export const SkillList = ({ stale, children }: ListProps) => (
  <div aria-busy={stale} className={classes("transition-opacity", stale && "opacity-50 delay-150")}>
    <LongList itemHeight={90} className={`${grid} pb-3 last:pb-0`}>
      {children}
    </LongList>
  </div>
);

/** Shown in place of the cards while they are being loaded. */
export function SkillPlaceholders() {
  const block = "rounded-md bg-sunken";
  return (
    <div role="status" aria-label={t("common.loading")} className="animate-pulse">
      <ul className={grid}>
        {[0, 1, 2, 3, 4, 5].map((card) => (
          <li key={card} className="flex flex-col gap-3 rounded-xl border border-line bg-surface p-4">
            <div className="flex items-center gap-3">
              <div className={`${block} size-10`} />
              <div className={`${block} h-4 w-40`} />
            </div>
            <div className={`${block} h-4`} />
            <div className={`${block} mb-9 h-4 w-2/3`} />
          </li>
        ))}
      </ul>
    </div>
  );
}
