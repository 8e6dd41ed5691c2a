import { useQuery } from "@tanstack/react-query";
import { HourlyChart, usedText } from "../../account/HourlyChart";
import { type ModelUsage, type UsageSummary, usageQuery, useOverview } from "../../account/overview";
import { count, credits } from "../../format";
import { t } from "../../i18n";
import { workspaceId } from "../../session/session";
import { Answer } from "../../ui/Answer";
import { BarChart } from "../../ui/BarChart";
import { Card } from "../../ui/Card";
import { Figure } from "../../ui/Figure";
import { Table } from "../../ui/Table";
import { useWatched } from "../../watched";
import { chartHeight, NoUsage, Placeholder, Totals } from "./parts";

/**
 * Shows how many tokens of Korvel's service were used, and what they cost. `range` is "today", "7d" or two
 * dates like "2026-07-01~2026-07-09".
 */
export function AccountUsage({ range }: { range: string }) {
  const today = range === "today";
  const overview = useOverview();
  const query = usageQuery(useWatched(workspaceId), range);
  const summary = useQuery({ ...query, enabled: !today, staleTime: 0 });
  const place = {
    failed: t("usage.failed"),
    offline: t("usage.offline"),
    heightKey: "usage",
    outline: <Placeholder />,
  };
  const shown = (usage: UsageSummary | null) =>
    usage ? (
      <div className="flex flex-col gap-4">
        <Summary {...usage} />
      </div>
    ) : (
      <Card>
        <NoUsage />
      </Card>
    );
  return today ? (
    <Answer {...place} query={overview}>
      {({ usage }) => shown(usage)}
    </Answer>
  ) : (
    <Answer {...place} query={summary}>
      {shown}
    </Answer>
  );
}

function Summary({ totalTokens, totalCostFen, series, hourly, byModel }: UsageSummary) {
  const none = series.every((day) => day.tokens === 0 && day.costFen === 0);
  const days = series.map((day) => ({
    label: day.date.slice(5),
    value: day.tokens,
    text: `${day.date} · ${usedText(day)}`,
  }));
  const chart = hourly ? (
    <HourlyChart hourly={hourly} className={chartHeight} />
  ) : (
    <BarChart label={t("usage.dailyChart")} bars={days} className={chartHeight} />
  );
  return (
    <>
      <Totals chart={none ? <NoUsage /> : chart}>
        <Figure large name={t("usage.totalTokens")} value={count(totalTokens)} />
        <Figure large name={t("usage.totalCost")} value={count(totalCostFen * 100)} unit={t("unit.credit")} />
      </Totals>
      {byModel.length > 0 && (
        <Card title={t("usage.byModel")}>
          <div className="max-[900px]:text-sm">
            <Models rows={byModel} />
          </div>
        </Card>
      )}
    </>
  );
}

const Models = ({ rows }: { rows: ModelUsage[] }) => (
  <Table
    label={t("usage.byModel")}
    rows={rows}
    rowKey={(row) => row.model}
    columns={[
      {
        title: t("usage.model"),
        cell: (row) => (
          <div title={row.model} className="max-w-44 truncate">
            {row.model}
          </div>
        ),
      },
      { title: t("usage.tokenInput"), cell: (row) => count(row.inputTokens), number: true },
      { title: t("usage.tokenOutput"), cell: (row) => count(row.outputTokens), number: true },
      { title: t("usage.tokenCacheWrite"), cell: (row) => count(row.cacheCreationTokens), number: true },
      { title: t("usage.tokenCacheRead"), cell: (row) => count(row.cacheReadTokens), number: true },
      { title: t("usage.colTotal"), cell: (row) => count(row.tokens), number: true },
      { title: t("usage.colCost"), cell: (row) => credits(row.costFen), number: true },
    ]}
  />
);
