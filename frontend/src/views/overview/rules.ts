import type { UsageSummary } from "../../account/overview";

export interface Runway {
  level: "fine" | "low" | "urgent" | "empty";
  /** How many days the balance will last, judging by the average cost of recent days with usage. */
  days: number;
}

/** Returns how long the balance will last, or null if nothing was used in the last days. */
export function runwayOf(balanceFen: number, lastDays: UsageSummary["series"]): Runway | null {
  if (balanceFen <= 0) return { level: "empty", days: 0 };
  const costs = lastDays.map((day) => day.costFen).filter((cost) => cost > 0);
  if (costs.length === 0) return null;
  const average = costs.reduce((sum, cost) => sum + cost, 0) / costs.length;
  const days = balanceFen / average;
  return { level: days < 1 ? "urgent" : days < 3 ? "low" : "fine", days: Math.floor(days) };
}
