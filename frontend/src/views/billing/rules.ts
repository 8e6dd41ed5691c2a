import type { Plan, Subscription } from "../../account/overview";
import { t } from "../../i18n";

const dayMs = 86_400_000;

/** Returns the full name of a plan: "专业套餐" for "专业" as well as for "专业套餐". */
export function planName(name: string): string {
  const [trimmed, word] = [name.trim(), t("plan.word")];
  return trimmed.endsWith(word) ? trimmed : trimmed + word;
}

/** The plans of one tier, the shortest first. */
export interface Group {
  key: string;
  label: string;
  scenario: string;
  features: string[];
  plans: Plan[];
}

/** Groups the plans by tier. The tiers keep the order in which the account service sends them. */
export function groupsOf(plans: Plan[]): Group[] {
  const groups = new Map<string, Group>();
  for (const plan of plans) {
    const key = plan.tier ? `tier:${plan.tier}` : `plan:${plan.id}`;
    const group = groups.get(key);
    if (group) group.plans.push(plan);
    else
      groups.set(key, {
        key,
        label: planName(plan.tier || plan.name),
        scenario: plan.scenario ?? "",
        features: plan.features ?? [],
        plans: [plan],
      });
  }
  for (const { plans } of groups.values()) plans.sort((one, other) => one.periodDays - other.periodDays);
  return [...groups.values()];
}

const sameTier = (one: Plan, other: Plan) =>
  one.tier && other.tier ? one.tier === other.tier : one.id === other.id;

export const holds = ({ plans }: Group, plan: Plan | null) => Boolean(plan && sameTier(plans[0]!, plan));

const cheapestDay = (plans: Plan[]) =>
  Math.min(...plans.map(({ priceFen, periodDays }) => (periodDays > 0 ? priceFen / periodDays : priceFen)));

/** Returns how a group of plans compares with the user's plan, or "buy" if the user has no paid plan. */
export function modeOf(group: Group, subscription: Subscription | null, all: Plan[]) {
  const current = subscription?.active && !subscription.isTrial ? subscription.plan : null;
  if (!current) return "buy";
  if (holds(group, current)) return "current";
  const currentTier = all.filter((plan) => sameTier(plan, current));
  return cheapestDay(group.plans) > cheapestDay(currentTier.length ? currentTier : [current])
    ? "upgrade"
    : "downgrade";
}

export type Mode = ReturnType<typeof modeOf>;

/** Returns the plan to upgrade to. If possible, it lasts as long as the current one. */
export const upgradeTarget = ({ plans }: Group, current: Plan) =>
  plans.find((plan) => plan.periodDays === current.periodDays) ?? plans.at(-1)!;

interface Discount {
  /** How much cheaper the plan is than paying by the month, in percent. */
  off: number;
  /** The price in tenths of the full price, as Chinese shops give it: 8.8 means 88 percent. */
  rate: number;
  /** How many months are free, or 0 if that isn't a whole number. */
  freeMonths: number;
}

const monthDays = 30;
const monthsOf = ({ periodDays }: Plan) => Math.max(1, Math.round(periodDays / monthDays));

/** Returns the price for a month of a longer plan, or null for a plan of one month. */
export const perMonth = (plan: Plan) =>
  monthsOf(plan) > 1 ? Math.round(plan.priceFen / monthsOf(plan)) : null;

/** Compares the price with buying the group's monthly plan repeatedly. Null if nothing is saved. */
export function discountOf(plan: Plan, { plans }: Group): Discount | null {
  const monthly = plans.find((each) => each.periodDays === monthDays) ?? plans[0]!;
  if (plan.periodDays <= monthly.periodDays || monthly.priceFen <= 0) return null;
  const times = Math.max(1, Math.round(plan.periodDays / monthly.periodDays));
  const full = monthly.priceFen * times;
  if (plan.priceFen >= full) return null;
  const whole = monthly.periodDays === monthDays && plan.priceFen % monthly.priceFen === 0;
  return {
    off: Math.round((100 * (full - plan.priceFen)) / full),
    rate: Math.round((100 * plan.priceFen) / full) / 10,
    freeMonths: whole ? times - plan.priceFen / monthly.priceFen : 0,
  };
}

/** Returns the plan with the highest discount, or null if none has one. */
export function recommended(group: Group): Plan | null {
  let best: Plan | null = null;
  let most = 0;
  for (const plan of group.plans) {
    const off = discountOf(plan, group)?.off ?? 0;
    if (off > most) [best, most] = [plan, off];
  }
  return best;
}

const leastRecharge = 100;

/** Returns the typed amount in fen, or null if it is less than the minimum. */
export function rechargeFen(typed: string): number | null {
  const fen = Math.round(Number(typed) * 100);
  return fen >= leastRecharge && Number.isSafeInteger(fen) ? fen : null;
}

/**
 * Estimates how much text a model writes for the given amount of money. The result is given in characters,
 * and in conversations of average length.
 */
export function worthOf(fen: number, tokensPerCredit: number) {
  const characters = (fen * 100 * tokensPerCredit) / 281;
  const talks = characters / 2500;
  const step = talks >= 1000 ? 100 : talks >= 100 ? 10 : 1;
  return { characters: roughly(characters), talks: roughly(Math.round(talks / step) * step) };
}

/** Formats a number briefly: "8,600", "3.6万", "24万". */
function roughly(value: number): string {
  if (Math.round(value) < 10_000) return Math.round(value).toLocaleString("en-US");
  const tenThousands = Math.round(value / 1000) / 10;
  const shown =
    tenThousands < 10 ? tenThousands.toFixed(1) : Math.round(value / 10_000).toLocaleString("en-US");
  return t("unit.tenThousand", { n: shown });
}

/** Returns the monthly plans that are sold as seats. Those below 200 yuan are too small for daily work. */
export const seatPlans = (plans: Plan[]) =>
  plans.filter((plan) => plan.periodDays === monthDays && plan.priceFen >= 20_000);

/** Returns what a seat costs until the day on which all seats of the team end. */
export function seatUntil(end: number | null, monthlyFen: number, now = Date.now()): number {
  if (end === null || end <= now) return 0;
  const days = Math.max(1, Math.ceil((end - now) / dayMs));
  return Math.max(1, Math.ceil((monthlyFen * days) / monthDays));
}

export type SeatOperation = "initial" | "add" | "renew";

export interface SeatLine {
  plan: Plan;
  count: number;
  totalFen: number;
}

interface SeatOrder {
  operation: SeatOperation;
  /** How many seats of each plan to buy. For "renew": how many the team has. */
  seats: { plan: Plan; count: number }[];
  months: number;
  /** When the team's seats end. */
  end: number | null;
}

/** Returns the price of an order for seats, and whether it can be placed. */
export function seatOrder({ operation, seats, months, end }: SeatOrder, now = Date.now()) {
  const lines: SeatLine[] = seats
    .filter(({ count }) => count > 0)
    .map(({ plan, count }) => ({
      plan,
      count,
      totalFen: count * (operation === "add" ? seatUntil(end, plan.priceFen, now) : plan.priceFen * months),
    }));
  const totalFen = lines.reduce((sum, line) => sum + line.totalFen, 0);
  const count = lines.reduce((sum, line) => sum + line.count, 0);
  const least = operation === "initial" ? 2 : 1;
  return {
    lines,
    totalFen,
    count,
    least,
    bonusFen: bonusOf(totalFen),
    payable: totalFen > 0 && count >= least,
  };
}

/** Returns the bonus for buying seats: a tenth of the price, which goes into the team's wallet. */
export const bonusOf = (fen: number) => Math.round(fen / 10);

/** Returns the i18n key of the text that says for whom a plan's seats are meant. */
export function seatRole({ tier, name }: Plan) {
  const text = `${tier ?? ""} ${name}`.toLowerCase();
  const has = (...words: string[]) => words.some((word) => text.includes(word));
  if (has("进阶", "advanced", "advance", "pro")) return "teamSeats.roleAdvanced";
  if (has("加强", "enhanced", "plus", "growth")) return "teamSeats.roleEnhanced";
  if (has("标准", "standard", "basic", "starter")) return "teamSeats.roleStandard";
  return null;
}
