import type { CustomRelayServiceSummary, UsageRollupDay, UsageRollupLine } from "../../native/contract";
import { nameOf } from "../../relays/services";
import { datesIn, type Span } from "./dates";

/** The id that stands for Korvel's service. All other ids are those of relay services. */
export const korvel = "korvel";

export interface Source {
  id: string;
  /** Null if the service was removed and its name is unknown. */
  name: string | null;
}

/** Returns the relay services whose usage can be shown: the user's, and removed ones that have usage. */
export function relaySources(
  services: CustomRelayServiceSummary[],
  days: UsageRollupDay[],
  span: Span | null,
  chosen: string,
): Source[] {
  const shown = (date: string) => span !== null && span.from <= date && date <= span.to;
  const names = new Map<string, string | null>(services.map((service) => [service.id, nameOf(service)]));
  const known = new Set(names.keys());
  for (const { date, lines } of days) {
    for (const { upstreamId: id, upstreamLabel } of lines) {
      if (!id || known.has(id) || !(shown(date) || id === chosen)) continue;
      names.set(id, upstreamLabel || names.get(id) || null);
    }
  }
  return [...names].map(([id, name]) => ({ id, name }));
}

interface Sums {
  requests: number;
  inputTokens: number;
  /** Included in `inputTokens`. */
  cachedTokens: number;
  outputTokens: number;
}

export interface ModelUsage extends Sums {
  /** Null if the requests didn't name a model. */
  model: string | null;
}

export interface RelayUsage extends Sums {
  days: { date: string; tokens: number; requests: number }[];
  /**
   * The usage in each of the 24 hours. Null if the range has several days, or if only whole days were
   * counted.
   */
  hours: { hour: number; tokens: number; requests: number }[] | null;
  /** The models, the most used first. */
  models: ModelUsage[];
}

const sumOf = (lines: Sums[]): Sums => {
  const total = (value: (line: Sums) => number) => lines.reduce((sum, line) => sum + value(line), 0);
  return {
    requests: total((line) => line.requests),
    inputTokens: total((line) => line.inputTokens),
    cachedTokens: total((line) => line.cachedTokens),
    outputTokens: total((line) => line.outputTokens),
  };
};

export const tokensOf = ({ inputTokens, outputTokens }: Sums) => inputTokens + outputTokens;

const point = (lines: Sums[]) => {
  const sum = sumOf(lines);
  return { tokens: tokensOf(sum), requests: sum.requests };
};

/** Returns what the proxy on this computer has counted for a relay service. */
export function relayUsage(days: UsageRollupDay[], id: string, span: Span): RelayUsage {
  const linesOn = (date: string) =>
    days
      .filter((day) => day.date === date)
      .flatMap((day) => day.lines.filter((line) => line.upstreamId === id));
  const dates = datesIn(span).map((date) => ({ date, lines: linesOn(date) }));
  const lines = dates.flatMap((day) => day.lines);

  const names = [...new Set(lines.map((line) => line.model))];
  const models = names.map((model) => ({ model, ...sumOf(lines.filter((line) => line.model === model)) }));
  models.sort((a, b) => tokensOf(b) - tokensOf(a) || b.requests - a.requests);
  return {
    ...sumOf(lines),
    days: dates.map(({ date, lines }) => ({ date, ...point(lines) })),
    hours: dates.length === 1 ? hoursOf(lines) : null,
    models,
  };
}

function hoursOf(lines: UsageRollupLine[]) {
  const hours = Array.from({ length: 24 }, (_, hour) => hour);
  if (!lines.some((line) => hours.includes(line.hour!))) return null;
  return hours.map((hour) => ({ hour, ...point(lines.filter((line) => line.hour === hour)) }));
}
