import { dateText } from "../../format";

/** Adds days to a date. Dates are texts like "2026-07-01" in local time, so they can be compared. */
function addDays(date: string, days: number): string {
  const [year, month, day] = date.split("-").map(Number);
  return dateText(new Date(year!, month! - 1, day! + days));
}

/** A range of dates, including both ends. */
export interface Span {
  from: string;
  to: string;
}

export function datesIn({ from, to }: Span): string[] {
  const dates = [];
  for (let date = from; date <= to; date = addDays(date, 1)) dates.push(date);
  return dates;
}

export type Range = "today" | "7d" | "14d" | "30d";

const daysBefore: Record<Range, number> = { today: 0, "7d": 6, "14d": 13, "30d": 29 };

export const spanOf = (range: Range, today = dateText(new Date())): Span => ({
  from: addDays(today, -daysBefore[range]),
  to: today,
});

/** Two dates that the user is choosing. A date is empty until it is chosen. */
export interface Picked {
  from: string;
  to: string;
  /** The date that the next click on the calendar sets. Null if the calendar is closed. */
  picking: "from" | "to" | null;
}

export function spanPicked({ from, to }: Picked): Span | null {
  return from && to && from <= to ? { from, to } : null;
}

export function pick({ from, to, picking }: Picked, date: string): Picked {
  if (picking === "to" && date >= from) return { from, to: date, picking: from ? null : "from" };
  const keepsEnd = picking === "from" && to && date <= to;
  return keepsEnd ? { from: date, to, picking: null } : { from: date, to: "", picking: "to" };
}

/** Returns the six weeks around a month like "2026-07", beginning with a Sunday. */
export function calendarOf(month: string): string[] {
  const first = `${month}-01`;
  const sunday = addDays(first, -new Date(`${first}T00:00`).getDay());
  return Array.from({ length: 42 }, (_, index) => addDays(sunday, index));
}

export const monthAfter = (month: string, months: number) => {
  const [year, number] = month.split("-").map(Number);
  return dateText(new Date(year!, number! - 1 + months, 1)).slice(0, 7);
};
