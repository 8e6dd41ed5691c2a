import { useMutation, useQuery } from "@tanstack/react-query";
import { request } from "../../account/client";
import {
  type AccountOverview,
  percentLeft,
  type QuotaWindow,
  usageQuery,
  useOverview,
  useWorkspace,
} from "../../account/overview";
import { count } from "../../format";
import { t } from "../../i18n";
import { openView } from "../../navigation";
import { entries } from "../../navigation/entries";
import { queries } from "../../queries";
import { workspaceId } from "../../session/session";
import { Answer } from "../../ui/Answer";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { classes } from "../../ui/classes";
import { Switch } from "../../ui/fields";
import { Badge } from "../../ui/Notice";
import { Remaining } from "../../ui/Progress";
import { toast } from "../../ui/toasts";
import { useWatched } from "../../watched";
import { type Runway, runwayOf } from "./rules";

export function AccountCard() {
  const overview = useOverview();
  const { team } = useWorkspace();
  const active = overview.data?.subscription?.active;
  const state = active ? (team ? "account.status.team" : "account.status.active") : "sub.none.title";
  return (
    <Card
      title={t("account.title")}
      action={overview.data && <Badge tone={active ? "accent" : "neutral"}>{t(state)}</Badge>}
    >
      <Answer query={overview} failed={t("account.failed")} heightKey="account">
        {(data) => <Account {...data} />}
      </Answer>
    </Card>
  );
}

function Account({ account, subscription }: AccountOverview) {
  const workspace = useWatched(workspaceId);
  const { personal, mayManageBilling } = useWorkspace();
  const { data: usage } = useQuery(usageQuery(workspace, "7d"));
  const balance = account.balance.amountFen;
  const runway = usage ? runwayOf(balance, usage.series) : null;
  return (
    <div className="flex flex-col gap-4">
      <div>
        <div className="text-sm text-ink-faint">
          {t(personal ? "account.balance" : "account.teamBalance")}
        </div>
        <div className="text-2xl font-medium tabular-nums">
          {count(balance * 100)} <span className="text-base font-normal">{t("unit.credit")}</span>
        </div>
        {/* Takes up its space even if it is empty, so that nothing below jumps. */}
        <div className="mt-0.5 min-h-5">
          {runway && (
            <RunwayLine
              runway={runway}
              personal={personal}
              mayRecharge={mayManageBilling}
              subscribed={subscription?.active}
            />
          )}
        </div>
      </div>
      {subscription?.active && (
        <>
          <Quota name={t("account.window5h")} window={subscription.fiveHours} />
          <Quota name={t("account.window1w")} window={subscription.week} />
          {subscription.allowOverflow !== undefined && <Overflow allowed={subscription.allowOverflow} />}
        </>
      )}
      {mayManageBilling && entries.billing && (
        <div className="flex gap-2">
          <Button onClick={() => openView("billing", "recharge")}>{t("account.recharge")}</Button>
          <Button onClick={() => openView("billing", "plans")}>{t("account.plans")}</Button>
          {personal && subscription?.active && !subscription.isTrial && (
            <Button look="quiet" onClick={() => openView("billing", "boost")}>
              {t("account.boost")}
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

const tones = { fine: "text-ink-soft", low: "text-warn", urgent: "text-danger", empty: "text-danger" };

interface RunwayProps {
  runway: Runway;
  personal: boolean;
  mayRecharge: boolean;
  subscribed?: boolean;
}

function RunwayLine({ runway: { level, days }, personal, mayRecharge, subscribed }: RunwayProps) {
  // An empty balance isn't urgent while a plan pays for the usage.
  if (level === "empty" && subscribed)
    return <p className="text-sm text-warn">{t("account.balanceEmptyPlan")}</p>;

  const text =
    level === "empty"
      ? t(mayRecharge ? "account.balanceEmpty" : "account.balanceEmptyTeam")
      : level === "urgent"
        ? t(personal ? "account.runwayUrgent" : "account.runwayUrgentTeam")
        : t(personal ? "account.runway" : "account.runwayTeam", { days });
  return <p className={classes("text-sm", tones[level])}>{text}</p>;
}

function Quota({ name, window }: { name: string; window?: QuotaWindow }) {
  const percent = percentLeft(window);
  if (percent === null) return null;
  return (
    <div>
      <div className="mb-1.5 flex justify-between text-sm">
        <div>{name}</div>
        <div className="text-ink-soft tabular-nums">{t("account.windowLeft", { percent })}</div>
      </div>
      <Remaining label={name} percent={percent} />
    </div>
  );
}

function Overflow({ allowed }: { allowed: boolean }) {
  const change = useMutation({
    mutationFn: (allow: boolean) => request("POST", "/api/subscription/overflow", { body: { allow } }),
    onSuccess: () => queries.invalidateQueries({ queryKey: ["account"] }),
    onError: () => toast(t("account.overflowFailed"), "danger"),
  });
  return (
    <Switch
      label={t("account.overflow")}
      hint={t("account.overflowHint")}
      on={change.isPending ? change.variables : allowed}
      disabled={change.isPending}
      onChange={change.mutate}
    />
  );
}
