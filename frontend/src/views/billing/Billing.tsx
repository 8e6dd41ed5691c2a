import { useQuery } from "@tanstack/react-query";
import { PackageOpen } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { type Plan, type Subscription, useOverview, useWorkspace } from "../../account/overview";
import { credits, day } from "../../format";
import { t } from "../../i18n";
import type { ViewProps } from "../../navigation";
import { refreshBilling } from "../../queries";
import { Answer } from "../../ui/Answer";
import { TextButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Figure } from "../../ui/Figure";
import { Page } from "../../ui/Page";
import { ReservedSpace } from "../../ui/ReservedSpace";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { Empty } from "../../ui/states";
import { BoostDialog } from "./BoostDialog";
import { type OpenOrder, OrderCard } from "./OrderCard";
import { PaymentDialog } from "./payment";
import { GroupPanel } from "./Plans";
import { Recharge } from "./Recharge";
import { Records } from "./records/Records";
import { groupsOf, holds, modeOf, planName } from "./rules";
import { buy, plansQuery } from "./service";
import { TeamShelves } from "./Team";
import { UpgradeDialog } from "./UpgradeDialog";

/**
 * The shop for plans, credit and a team's seats. `target` is the tab to open. If it is "boost", the dialog
 * that sells higher usage limits opens.
 */
export default function Billing({ target }: ViewProps) {
  const { team } = useWorkspace();
  const [order, setOrder] = useState<OpenOrder | null>(null);
  // Read everything again: an order may have been paid while the view was closed.
  useEffect(() => void refreshBilling(), []);
  const openOrder = order && <OrderCard order={order} onClose={() => setOrder(null)} />;
  return (
    <Page title={t("nav.billing")} intro={t(team ? "teamBilling.desc" : "billing.intro")}>
      {team ? (
        <TeamShelves team={team} target={target} openOrder={openOrder} onOrder={setOrder} />
      ) : (
        <PersonalShelves target={target} openOrder={openOrder} onOrder={setOrder} />
      )}
    </Page>
  );
}

interface Props extends ViewProps {
  /** The card of an open order, shown instead of the tabs. */
  openOrder: ReactNode;
  onOrder: (order: OpenOrder) => void;
}

function PersonalShelves({ target, openOrder, onOrder }: Props) {
  const overview = useOverview();
  const subscription = overview.data?.subscription?.active ? overview.data.subscription : null;
  const [boosting, setBoosting] = useState(target === "boost");
  const [choice, setChoice] = useState<Choice | null>(null);
  return (
    <>
      <Card>
        <ReservedSpace heightKey="billing">
          {overview.isPending ? undefined : (
            <Status
              subscription={subscription}
              balance={overview.data?.account.balance.amountFen}
              onBoost={() => setBoosting(true)}
            />
          )}
        </ReservedSpace>
      </Card>
      {openOrder || (
        <PersonalTabs
          target={target}
          choice={choice}
          subscription={subscription}
          onOrder={onOrder}
          onChoice={setChoice}
          onBoost={() => setBoosting(true)}
        />
      )}
      <Records title={t("history.title")} />
      {boosting && <BoostDialog onClose={() => setBoosting(false)} />}
    </>
  );
}

interface StatusProps {
  subscription: Subscription | null;
  balance?: number;
  onBoost: () => void;
}

function Status({ subscription, balance, onBoost }: StatusProps) {
  return (
    <>
      <dl className="grid gap-4 sm:grid-cols-2">
        {subscription?.plan ? (
          <Figure
            name={t("billing.currentPlan")}
            value={planName(subscription.plan.name)}
            note={subscription.expiresAt && t("billing.until", { date: day(subscription.expiresAt) })}
          />
        ) : (
          <Figure
            name={t("billing.currentPlan")}
            value={balance === undefined ? "—" : t("billing.noPlanLine")}
          />
        )}
        <Figure name={t("billing.currentBalance")} value={balance === undefined ? "—" : credits(balance)} />
      </dl>
      {subscription && !subscription.isTrial && (
        <TextButton className="mt-3 self-start" onClick={onBoost}>
          {t("billing.boostEntry")}
        </TextButton>
      )}
    </>
  );
}

/**
 * The tab that the user has chosen. `target` is the tab at which the shop had been opened. Once the shop is
 * opened at another tab, the choice no longer counts.
 */
interface Choice extends ViewProps {
  tab: string;
}

interface TabsProps extends ViewProps {
  choice: Choice | null;
  onChoice: (choice: Choice) => void;
  subscription: Subscription | null;
  onOrder: (order: OpenOrder) => void;
  onBoost: () => void;
}

const recharge = "recharge";

function PersonalTabs({ target, choice, onChoice, subscription, onOrder, onBoost }: TabsProps) {
  const plans = useQuery(plansQuery);
  const groups = groupsOf(plans.data ?? []);
  const asked = target === recharge ? recharge : (groups[0]?.key ?? (plans.data ? recharge : ""));
  const tab = choice?.target === target ? choice.tab : asked;
  const [buying, setBuying] = useState<Plan | null>(null);
  const [upgrading, setUpgrading] = useState<Plan | null>(null);
  const current = subscription?.plan ?? null;
  const group = groups.find(({ key }) => key === tab);

  const tiers = groups.map((group) => ({
    value: group.key,
    label: holds(group, current) ? t("billing.ownTab", { name: group.label }) : group.label,
  }));
  // If there are no plans, add a tab whose content says so, or says why the plans can't be read.
  const options = tiers.length ? tiers : [{ value: "", label: t("billing.tabPlans") }];
  return (
    <>
      <div className="min-h-8">
        {!plans.isPending && (
          <SegmentedControl
            label={t("nav.billing")}
            value={tab}
            options={[...options, { value: recharge, label: t("billing.tabRecharge") }]}
            onChange={(tab) => onChoice({ target, tab })}
          />
        )}
      </div>
      {tab === recharge ? (
        <Recharge team={false} onBought={(purchase) => onOrder({ kind: "wallet", purchase, team: false })} />
      ) : (
        <Card title={t(current ? "sub.renew" : "sub.choosePlan")}>
          <Answer
            query={plans}
            failed={t("sub.failed")}
            offline={t("sub.offline")}
            heightKey="plans"
            // Users with a paid plan also see a notice and a line below each button, so reserve more height.
            firstHeight={current && !subscription?.isTrial ? 374 : 290}
          >
            {(plans) =>
              group ? (
                <GroupPanel
                  group={group}
                  subscription={subscription}
                  onBoost={onBoost}
                  mode={modeOf(group, subscription, plans)}
                  onBuy={setBuying}
                  onUpgrade={setUpgrading}
                />
              ) : (
                <Empty icon={<PackageOpen size={20} aria-hidden />} title={t("sub.noPlans")} />
              )
            }
          </Answer>
        </Card>
      )}
      {buying && (
        <PaymentDialog
          item={planName(buying.name)}
          priceFen={buying.priceFen}
          onPay={async () => {
            const purchase = await buy("/api/subscription/subscribe", { planId: buying.id });
            onOrder({ kind: "subscribe", purchase, plan: buying.name });
          }}
          onCancel={() => setBuying(null)}
        />
      )}
      {upgrading && (
        <UpgradeDialog
          target={upgrading}
          onPay={async ({ fromPlanName: from, toPlanName: plan }) => {
            const purchase = await buy("/api/subscription/upgrade", { planId: upgrading.id });
            onOrder({ kind: "upgrade", purchase, plan, from });
          }}
          onClose={() => setUpgrading(null)}
        />
      )}
    </>
  );
}
