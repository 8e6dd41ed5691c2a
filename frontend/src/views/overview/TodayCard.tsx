import { useQuery } from "@tanstack/react-query";
import { ChartNoAxesColumn } from "lucide-react";
import { type UsageSummary, useOverview } from "../../account/overview";
import { openView } from "../../app/navigation";
import { count, credits } from "../../format";
import { t } from "../../i18n";
import { call } from "../../native";
import { Answer } from "../../ui/Answer";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Empty } from "../../ui/states";
import { views } from "..";
import { hourBars } from "./rules";

export function TodayCard() {
  const overview = useOverview();
  return (
    <Card
      title={t("today.title")}
      className="flex flex-col"
      action={
        "usage" in views && (
          <Button look="quiet" onClick={() => openView("usage")}>
            {t("common.viewAll")}
          </Button>
        )
      }
    >
      <Answer query={overview} failed={t("today.failed")}>
        {({ usage }) =>
          usage?.totalTokens ? (
            <Today {...usage} />
          ) : (
            <Empty icon={<ChartNoAxesColumn size={20} aria-hidden />} title={t("today.none")}>
              {t("today.noneText")}
            </Empty>
          )
        }
      </Answer>
    </Card>
  );
}

function Today({ totalTokens, totalCostFen, hourly = [] }: UsageSummary) {
  const requests = useRequestsOfToday();
  return (
    <>
      <dl className="flex flex-wrap gap-x-8 gap-y-2">
        <Figure name={t("today.tokens")} value={count(totalTokens)} />
        {requests !== null && <Figure name={t("today.requests")} value={count(requests)} />}
        <Figure name={t("today.cost")} value={credits(totalCostFen)} />
      </dl>
      <Hours hourly={hourly} />
    </>
  );
}

const Figure = ({ name, value }: { name: string; value: string }) => (
  <div>
    <dt className="text-sm text-ink-faint">{name}</dt>
    <dd className="text-lg font-medium tabular-nums">{value}</dd>
  </div>
);

function Hours({ hourly }: { hourly: NonNullable<UsageSummary["hourly"]> }) {
  return (
    <div role="img" aria-label={t("today.chart")} className="mt-5 flex min-h-32 flex-1 flex-col">
      <div className="flex min-h-0 flex-1 items-stretch gap-0.75 border-b border-line">
        {hourBars(hourly).map(({ hour, tokens, costFen, height }) => (
          <div
            key={hour}
            title={`${String(hour).padStart(2, "0")}:00 · ${count(tokens)} tokens · ${credits(costFen)}`}
            className="group flex flex-1 items-end"
          >
            <div
              className="w-full rounded-t-sm bg-accent/70 group-hover:bg-accent"
              style={{ height: `${height}%` }}
            />
          </div>
        ))}
      </div>
      <div aria-hidden className="mt-1.5 flex justify-between text-xs text-ink-faint tabular-nums">
        {["00", "06", "12", "18", "24"].map((hour) => (
          <span key={hour}>{hour}</span>
        ))}
      </div>
    </div>
  );
}

/** The account service counts tokens; the requests are known to the proxy on this computer. */
function useRequestsOfToday(): number | null {
  const { data } = useQuery({
    queryKey: ["proxy-usage-rollups"],
    queryFn: () => call("read_proxy_usage_rollups"),
    staleTime: 30_000,
    refetchInterval: 60_000,
    refetchOnWindowFocus: true,
  });
  if (!data) return null;
  const today = new Date().toLocaleDateString("sv");
  const lines = data.find((day) => day.date === today)?.lines ?? [];
  return lines.reduce((sum, line) => sum + line.requests, 0);
}
