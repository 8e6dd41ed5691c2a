import { CalendarRange, ChartNoAxesColumn } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../../i18n";
import { Card } from "../../ui/Card";
import { Empty } from "../../ui/states";

/** The height of the charts in this view, including the labels below the bars. */
export const chartHeight = "h-34";

interface TotalsProps {
  /** The total figures. */
  children: ReactNode;
  chart: ReactNode;
}

export const Totals = ({ children, chart }: TotalsProps) => (
  <Card>
    <dl className="mb-6 flex flex-wrap gap-x-12 gap-y-4">{children}</dl>
    {chart}
  </Card>
);

export const NoUsage = () => (
  <Empty icon={<ChartNoAxesColumn size={20} aria-hidden />} title={t("usage.noData")}>
    {t("usage.noDataText")}
  </Empty>
);

export const NoDates = () => (
  <Card>
    <Empty icon={<CalendarRange size={20} aria-hidden />} title={t("usage.pickDates")} />
  </Card>
);

const heights = [38, 62, 45, 80, 56, 30, 68, 90, 52, 74, 40, 58, 84, 66];

/** Shown in place of figures, chart and table while they are being read. */
export function Placeholder() {
  const block = "rounded-md bg-sunken";
  return (
    <div role="status" aria-label={t("common.loading")} className="flex animate-pulse flex-col gap-4">
      <Totals
        chart={
          <div className="flex h-34 items-end gap-[3%] pb-6">
            {heights.map((height) => (
              <div key={height} className="flex-1 rounded-t-sm bg-sunken" style={{ height: `${height}%` }} />
            ))}
          </div>
        }
      >
        {[0, 1].map((figure) => (
          <div key={figure}>
            <dt className={`${block} mt-0.5 h-4 w-16`} />
            <dd className={`${block} mt-2 h-7 w-40`} />
          </div>
        ))}
      </Totals>
      <Card>
        <div className="flex flex-col gap-4">
          {[0, 1, 2, 3].map((row) => (
            <div key={row} className={`${block} h-4`} />
          ))}
        </div>
      </Card>
    </div>
  );
}
