import { useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { t } from "../../i18n";
import mark from "../../images/logo-mark-flat.svg";
import type { UsageRollupDay } from "../../native/contract";
import { relayServicesQuery } from "../../relays/services";
import { useRollups } from "../../service/usage";
import { Page } from "../../ui/Page";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { StoredText, useWatched } from "../../watched";
import { AccountUsage } from "./AccountUsage";
import { DateRange } from "./DateRange";
import { type Picked, type Range, type Span, spanOf, spanPicked } from "./dates";
import { LiveRequests } from "./LiveRequests";
import { NoDates, Placeholder } from "./parts";
import { korvel, relaySources, type Source } from "./relays";
import { RelayUsage } from "./RelayUsage";

const ranges = (["today", "7d", "14d", "30d", "custom"] as const).map((value) => ({
  value,
  label: t(`usage.${value}`),
}));

/** Shows how many tokens were used and what they cost, and lists the latest requests. */
export default function Usage() {
  const [range, setRange] = useState<Range | "custom">("7d");
  const [picked, setPicked] = useState<Picked>({ from: "", to: "", picking: "from" });
  const custom = range === "custom";
  const span = custom ? spanPicked(picked) : spanOf(range);
  const rollups = useRollups();
  const { source, relays } = useSource(rollups.data, !rollups.isPending, span);
  const choose = (next: Range | "custom") => {
    setRange(next);
    if (next === "custom" && !spanPicked(picked))
      setPicked({ ...picked, picking: picked.from ? "to" : "from" });
  };

  return (
    <Page
      title={t("nav.usage")}
      actions={<SegmentedControl label={t("usage.range")} value={range} options={ranges} onChange={choose} />}
    >
      {(custom || relays.length > 0) && (
        <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
          {relays.length > 0 && <Sources chosen={source} relays={relays} />}
          {custom && (
            <div className="ml-auto">
              <DateRange picked={picked} onChange={setPicked} />
            </div>
          )}
          {source !== korvel && span && (
            <p className="w-full text-sm text-ink-faint">{t("usage.scope.noteRelay")}</p>
          )}
        </div>
      )}
      {!span ? (
        <NoDates />
      ) : source === korvel ? (
        <AccountUsage range={custom ? `${span.from}~${span.to}` : range} />
      ) : rollups.isPending ? (
        <Placeholder />
      ) : (
        <RelayUsage days={rollups.data ?? []} id={source} span={span} />
      )}
      <LiveRequests />
    </Page>
  );
}

/** Whose usage the user wants to see: "korvel" for Korvel's service, or the id of a relay service. */
const stored = new StoredText("korvel.usageScope", korvel);
const chooseSource = (source: string) => stored.set(source === korvel ? null : source);

function useSource(days: UsageRollupDay[] = [], daysRead: boolean, span: Span | null) {
  const source = useWatched(stored);
  const services = useQuery(relayServicesQuery);
  const relays = relaySources(services.data?.services ?? [], days, span, source);
  const gone =
    source !== korvel && daysRead && !services.isPending && !relays.some(({ id }) => id === source);
  useEffect(() => {
    if (gone) chooseSource(korvel);
  }, [gone]);
  return { source, relays };
}

function Sources({ chosen, relays }: { chosen: string; relays: Source[] }) {
  const korvelOption = {
    value: korvel,
    label: t("customRelay.korvel"),
    tip: t("usage.scope.optionKorvel"),
    icon: <img src={mark} alt="" className="size-3.5 dark:brightness-200" />,
  };
  const relayOptions = relays.map(({ id, name }) => ({
    value: id,
    label: name ?? t("customRelay.customFallback"),
    tip: t("usage.scope.optionCustom"),
    icon: <span aria-hidden className="size-2 rounded-full bg-warn" />,
  }));
  return (
    <SegmentedControl
      label={t("usage.scope")}
      value={chosen}
      options={[korvelOption, ...relayOptions]}
      onChange={chooseSource}
    />
  );
}
