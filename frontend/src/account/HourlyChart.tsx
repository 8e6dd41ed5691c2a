import { count, credits } from "../format";
import { t } from "../i18n";
import { BarChart } from "../ui/BarChart";
import type { UsageSummary } from "./overview";

interface Props {
  hourly: NonNullable<UsageSummary["hourly"]>;
  className?: string;
}

export const hourText = (hour: number) => String(hour).padStart(2, "0");

/** Returns a text like "1,284 tokens · 210 算力". */
export const usedText = ({ tokens, costFen }: { tokens: number; costFen: number }) =>
  `${count(tokens)} tokens · ${credits(costFen)}`;

/** A bar chart of the usage in each hour of a day. */
export function HourlyChart({ hourly, className }: Props) {
  const bars = Array.from({ length: 24 }, (_, hour) => {
    const used = hourly.find((each) => each.hour === hour) ?? { tokens: 0, costFen: 0, models: [] };
    return {
      label: hourText(hour),
      value: used.tokens,
      text: `${hourText(hour)}:00 · ${usedText(used)}`,
      details: used.models.length > 0 && <Models models={used.models} />,
    };
  });
  return <BarChart label={t("usage.hourlyChart")} bars={bars} className={className} />;
}

const Models = ({ models }: { models: Props["hourly"][number]["models"] }) => (
  <dl className="mt-1.5 grid grid-cols-[auto_auto] gap-x-4 border-t border-line pt-1.5 text-ink-soft">
    {models.map(({ model, ...used }) => (
      <div key={model} className="contents">
        <dt>{model}</dt>
        <dd className="text-right tabular-nums">{usedText(used)}</dd>
      </div>
    ))}
  </dl>
);
