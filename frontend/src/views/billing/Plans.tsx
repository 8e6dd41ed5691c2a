import { useQuery } from "@tanstack/react-query";
import { Check } from "lucide-react";
import type { Plan, Subscription } from "../../account/overview";
import { credits, day, yuan } from "../../format";
import { t } from "../../i18n";
import { workspaceId } from "../../session/session";
import { Button, TextButton } from "../../ui/Button";
import { classes } from "../../ui/classes";
import { Badge, Notice } from "../../ui/Notice";
import { useWatched } from "../../watched";
import { discountOf, type Group, type Mode, perMonth, planName, recommended, upgradeTarget } from "./rules";
import { type UpgradeQuote, upgradeQuery } from "./service";

interface Props {
  group: Group;
  mode: Mode;
  subscription: Subscription | null;
  onBuy: (plan: Plan) => void;
  onUpgrade: (plan: Plan) => void;
  onBoost: () => void;
}

/** The plans of a tier, or the offer to upgrade to it. */
export function GroupPanel({ group, mode, subscription, onBuy, onUpgrade, onBoost }: Props) {
  const current = subscription?.plan;
  const best = mode === "downgrade" ? null : recommended(group);
  return (
    <>
      {mode === "current" && (
        <Notice className="mb-4">
          <CurrentBanner subscription={subscription!} onBoost={onBoost} />
        </Notice>
      )}
      {mode === "downgrade" && (
        <Notice className="mb-4">
          {t("sub.downgrade.banner", {
            tier: group.label,
            current: planName(current!.tier || current!.name),
          })}
        </Notice>
      )}
      {group.scenario && <p className="text-ink-soft">{group.scenario}</p>}
      {group.features.length > 0 && (
        <ul className="mt-2 flex flex-wrap gap-x-5 gap-y-1 text-ink-soft">
          {group.features.map((feature) => (
            <li key={feature} className="flex items-center gap-1.5 wrap-anywhere">
              <Check size={14} aria-hidden className="text-accent" />
              {feature}
            </li>
          ))}
        </ul>
      )}
      {mode === "upgrade" ? (
        <UpgradeBox
          target={upgradeTarget(group, current!)}
          tier={group.label}
          current={planName(current!.tier || current!.name)}
          onUpgrade={onUpgrade}
        />
      ) : (
        <ul className="mt-4 grid gap-3 sm:grid-cols-2">
          {group.plans.map((plan) => (
            <PlanCard
              key={plan.id}
              plan={plan}
              group={group}
              mode={mode}
              onBuy={onBuy}
              best={plan === best || (mode === "buy" && group.plans.length === 1)}
            />
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * Says until when the current plan runs. The text is split at its placeholder, because there is a link in the
 * middle of the sentence.
 */
function CurrentBanner({ subscription, onBoost }: { subscription: Subscription; onBoost: () => void }) {
  const boost = "{boost}";
  const text = subscription.expiresAt
    ? t("sub.current.banner", { date: day(subscription.expiresAt), boost })
    : t("sub.current.bannerNoDate", { boost });
  const [before, after] = text.split(boost);
  return (
    <>
      {before}
      <TextButton onClick={onBoost}>{t("sub.current.boostLink")}</TextButton>
      {after}
    </>
  );
}

const durations: Record<number, string> = { 30: t("plan.month"), 365: t("plan.year") };

interface CardProps {
  plan: Plan;
  group: Group;
  mode: Mode;
  best: boolean;
  onBuy: (plan: Plan) => void;
}

function PlanCard({ plan, group, mode, best, onBuy }: CardProps) {
  const duration = durations[plan.periodDays] ?? t("plan.days", { days: plan.periodDays });
  const discount = discountOf(plan, group);
  const monthly = perMonth(plan);
  const saves = discount && discount.off > 0;
  return (
    <li
      aria-label={duration}
      className={classes(
        "flex flex-col rounded-xl border p-4",
        best && saves ? "border-accent" : "border-line",
      )}
    >
      <div className="flex min-h-6 items-center gap-2">
        <h3>{duration}</h3>
        {saves && (
          <Badge tone="accent">
            {discount.freeMonths >= 1
              ? t("plan.freeMonths", { n: discount.freeMonths })
              : t("plan.rate", { zhe: discount.rate })}
          </Badge>
        )}
        {best && saves && <span className="ml-auto text-sm font-medium text-accent">{t("plan.best")}</span>}
      </div>
      <div className="mt-2 tabular-nums">
        <span className="text-2xl font-medium">{yuan(plan.priceFen)}</span>{" "}
        <span className="text-ink-soft">{t("plan.per", { days: plan.periodDays })}</span>
      </div>
      <p className="min-h-5 text-sm text-ink-faint tabular-nums">
        {monthly !== null && t("plan.perMonth", { price: yuan(monthly) })}
      </p>
      <Limits plan={plan} className="mt-3 mb-4" />
      <div className="mt-auto">
        {mode === "buy" ? (
          <Button look={best ? "primary" : "plain"} className="w-full" onClick={() => onBuy(plan)}>
            {t("pay.amount", { price: yuan(plan.priceFen) })}
          </Button>
        ) : (
          <>
            <Button disabled className="w-full">
              {t(mode === "current" ? "billing.currentPlan" : "plan.noDowngrade")}
            </Button>
            <p className="mt-1.5 text-center text-sm text-ink-faint">
              {t(mode === "current" ? "plan.buyAgain" : "plan.orderLater")}
            </p>
          </>
        )}
      </div>
    </li>
  );
}

/** The limits of a plan: for five hours and for a week. */
export const Limits = ({ plan, className }: { plan: Plan; className?: string }) => (
  <dl className={classes("text-sm", className)}>
    {(
      [
        ["account.window5h", plan.cap5h],
        ["account.window1w", plan.cap1w],
      ] as const
    ).map(([name, fen]) => (
      <div key={name} className="flex justify-between gap-4">
        <dt className="text-ink-soft">{t(name)}</dt>
        <dd className="tabular-nums">{credits(fen)}</dd>
      </div>
    ))}
  </dl>
);

interface UpgradeProps {
  target: Plan;
  tier: string;
  current: string;
  onUpgrade: (plan: Plan) => void;
}

function UpgradeBox({ target, tier, current, onUpgrade }: UpgradeProps) {
  const preview = useQuery(upgradeQuery(useWatched(workspaceId), target.id)).data;
  const quote = preview?.upgradable ? preview.quote : null;
  const action = quote
    ? t("sub.upgrade.pay", { price: yuan(quote.diffFen) })
    : t(preview ? "sub.upgrade.not" : "sub.upgrade.action");
  return (
    <section className="mt-4 rounded-xl border border-accent p-4">
      <h3>{t("sub.upgrade.to", { tier })}</h3>
      <p className="mt-1 text-ink-soft">{t("sub.upgrade.body", { current, tier })}</p>
      <div className="mt-4 grid items-end gap-4 sm:grid-cols-2">
        <Limits plan={target} />
        <Button look="primary" disabled={preview?.upgradable === false} onClick={() => onUpgrade(target)}>
          {action}
        </Button>
      </div>
      {quote && (
        <p className="mt-3 text-sm text-ink-soft tabular-nums">
          {t("sub.upgrade.diff")} {yuan(quote.diffFen)} · <Unchanged quote={quote} />
        </p>
      )}
    </section>
  );
}

/** Says that the plan ends on the same day as before the upgrade. */
export const Unchanged = ({ quote }: { quote: UpgradeQuote }) => (
  <>
    {t("sub.upgrade.sameEnd", { date: day(quote.expiresAt) })} ·{" "}
    {t("sub.upgrade.left", { days: quote.remainingDays })}
  </>
);
