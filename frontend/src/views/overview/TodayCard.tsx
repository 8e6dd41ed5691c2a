import { ChartNoAxesColumn } from "lucide-react";
import { HourlyChart } from "../../account/HourlyChart";
import { type UsageSummary, useOverview } from "../../account/overview";
import { count, credits, dateText } from "../../format";
import { t } from "../../i18n";
import { openView } from "../../navigation";
import { useRollups } from "../../service/usage";
import { Answer } from "../../ui/Answer";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Figure } from "../../ui/Figure";
import { Empty } from "../../ui/states";

export function TodayCard() {
  const overview = useOverview();
  return (
    <Card
      title={t("today.title")}
      className="flex flex-col"
      action={
        <Button look="quiet" className="-mr-3" onClick={() => openView("usage")}>
          {t("common.viewAll")}
        </Button>
      }
    >
      <Answer query={overview} failed={t("today.failed")} heightKey="today">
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
      <HourlyChart hourly={hourly} className="mt-5 min-h-38 flex-1" />
    </>
  );
}

/**
 * Returns how many requests went through Korvel's proxy today, or null if there were none. The proxy counts
 * them itself, because the account service counts only tokens.
 */
function useRequestsOfToday(): number | null {
  const { data } = useRollups();
  const today = dateText(new Date());
  const lines = data?.find((day) => day.date === today)?.lines ?? [];
  return lines.reduce((sum, line) => sum + line.requests, 0) || null;
}
