import type { UsageSummary } from "../../account/overview";

export interface Runway {
  level: "fine" | "low" | "urgent" | "empty";
  /** How long the balance lasts at the pace of the days that had cost. */
  days: number;
}

/** Null where nothing was used that could run the balance down. */
export function runwayOf(balanceFen: number, lastDays: UsageSummary["series"]): Runway | null {
  if (balanceFen <= 0) return { level: "empty", days: 0 };
  const costs = lastDays.map((day) => day.costFen).filter((cost) => cost > 0);
  if (costs.length === 0) return null;
  const average = costs.reduce((sum, cost) => sum + cost, 0) / costs.length;
  const days = balanceFen / average;
  return { level: days < 1 ? "urgent" : days < 3 ? "low" : "fine", days: Math.floor(days) };
}

export interface Bar {
  hour: number;
  tokens: number;
  costFen: number;
  /** Of the highest bar, in percent. What was used at all can be seen. */
  height: number;
}

/** All 24 hours of the day. */
export function hourBars(hourly: NonNullable<UsageSummary["hourly"]>): Bar[] {
  const most = Math.max(1, ...hourly.map((hour) => hour.tokens));
  return Array.from({ length: 24 }, (_, hour) => {
    const { tokens = 0, costFen = 0 } = hourly.find((each) => each.hour === hour) ?? {};
    return { hour, tokens, costFen, height: tokens ? Math.max(4, (100 * tokens) / most) : 0 };
  });
}
