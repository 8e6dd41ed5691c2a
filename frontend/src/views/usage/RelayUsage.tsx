import { hourText } from "../../account/HourlyChart";
import { count } from "../../format";
import { t } from "../../i18n";
import type { UsageRollupDay } from "../../native/contract";
import { BarChart } from "../../ui/BarChart";
import { Card } from "../../ui/Card";
import { Figure } from "../../ui/Figure";
import { Table } from "../../ui/Table";
import type { Span } from "./dates";
import { chartHeight, NoUsage, Totals } from "./parts";
import { type ModelUsage, type RelayUsage as Usage, relayUsage, tokensOf } from "./relays";

interface Props {
  days: UsageRollupDay[];
  id: string;
  span: Span;
}

/** The usage of a relay service, as the proxy on this computer has counted it. */
export function RelayUsage({ days, id, span }: Props) {
  const usage = relayUsage(days, id, span);
  const { requests, inputTokens, outputTokens, models } = usage;
  const parts = [
    `${t("usage.tokenInput")} ${count(inputTokens)}`,
    `${t("usage.tokenOutput")} ${count(outputTokens)}`,
  ];
  return (
    <>
      <Totals chart={requests > 0 ? <Chart {...usage} /> : <NoUsage />}>
        <Figure large name={t("usage.totalTokens")} value={count(tokensOf(usage))} note={parts.join(" · ")} />
        <Figure
          large
          name={t("usage.local.totalRequests")}
          value={count(requests)}
          note={t("usage.scope.noCost")}
        />
      </Totals>
      {requests > 0 && (
        <Card title={t("usage.byModel")}>
          <Models rows={models} />
          <div className="mt-3 text-sm text-ink-faint">
            {models.every((row) => row.model === null) && <p>{t("usage.local.allUnknownModels")}</p>}
            <p>{t("usage.local.note")}</p>
          </div>
        </Card>
      )}
    </>
  );
}

function Chart({ days, hours }: Usage) {
  const text = (when: string, { tokens, requests }: { tokens: number; requests: number }) =>
    `${when} · ${count(tokens)} tokens · ${count(requests)} ${t("usage.local.requests")}`;
  if (hours) {
    const bars = hours.map((point) => ({
      label: [0, 6, 12, 18, 23].includes(point.hour) ? String(point.hour) : "",
      value: point.tokens,
      text: text(`${hourText(point.hour)}:00`, point),
    }));
    return <BarChart label={t("usage.hourlyChart")} bars={bars} className={chartHeight} />;
  }
  if (days.length === 1) return null;
  const bars = days.map((point) => ({
    label: point.date.slice(5),
    value: point.tokens,
    text: text(point.date, point),
  }));
  return <BarChart label={t("usage.dailyChart")} bars={bars} className={chartHeight} />;
}

const Models = ({ rows }: { rows: ModelUsage[] }) => (
  <Table
    label={t("usage.byModel")}
    rows={rows}
    rowKey={(row) => row.model ?? ""}
    columns={[
      { title: t("usage.model"), cell: (row) => row.model ?? t("usage.local.unknownModel") },
      { title: t("usage.local.requests"), cell: (row) => count(row.requests), number: true },
      { title: t("usage.tokenInput"), cell: (row) => count(row.inputTokens), number: true },
      { title: t("usage.tokenOutput"), cell: (row) => count(row.outputTokens), number: true },
      { title: t("usage.tokenCacheRead"), cell: (row) => count(row.cachedTokens), number: true },
      { title: t("usage.colTotal"), cell: (row) => count(tokensOf(row)), number: true },
    ]}
  />
);
