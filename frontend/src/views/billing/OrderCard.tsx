import { useOverview } from "../../account/overview";
import { credits, day, yuan } from "../../format";
import { t } from "../../i18n";
import { Card } from "../../ui/Card";
import { Outcome, Payment } from "./payment";
import { planName, type SeatLine } from "./rules";
import type { Purchase, SeatPurchase } from "./service";

/** An order that the user is paying, with what it is for. */
export type OpenOrder =
  | { kind: "subscribe"; purchase: Purchase; plan: string }
  | { kind: "upgrade"; purchase: Purchase; plan: string; from: string }
  | { kind: "wallet"; purchase: Purchase; team: boolean }
  | {
      kind: "seats";
      purchase: SeatPurchase;
      name: string;
      count: number;
      lines: SeatLine[];
      bonusFen: number;
      /** When the seats end, or for how many months they were bought. */
      time: [name: string, value: string];
    };

interface Props {
  order: OpenOrder;
  onClose: () => void;
}

/** Replaces the shop's tabs until the order is finished or the user gives it up. */
export function OrderCard({ order, onClose }: Props) {
  const { purchase, kind } = order;
  const amount = yuan(purchase.amountFen);
  const texts = {
    subscribe: "pay.plan",
    upgrade: "pay.plan",
    wallet: "pay.wallet",
    seats: "pay.seats",
  } as const;
  return (
    <Card>
      <Payment purchase={purchase} text={t(texts[kind], { amount })} onClose={onClose}>
        <Bought order={order} onClose={onClose} />
      </Payment>
    </Card>
  );
}

function Bought({ order, onClose }: Props) {
  const overview = useOverview();
  // After the payment, the account is read again. Until that is done, don't show the old data.
  const account = overview.isFetching ? undefined : overview.data;
  const paid: [string, string] = [t("pay.paid"), yuan(order.purchase.amountFen)];
  const ends = account?.subscription?.expiresAt;
  const balance = account ? credits(account.account.balance.amountFen) : "—";
  switch (order.kind) {
    case "subscribe":
      return (
        <Outcome
          title={t("pay.subscribed")}
          facts={[
            [t("billing.currentPlan"), planName(order.plan)],
            [t("pay.until"), ends ? day(ends) : "—"],
            paid,
          ]}
          onClose={onClose}
        >
          {t("pay.subscribedText")}
        </Outcome>
      );
    case "upgrade":
      return (
        <Outcome
          title={t("pay.upgraded")}
          facts={[
            [t("billing.currentPlan"), planName(order.plan)],
            [t("pay.until"), ends ? day(ends) : "—"],
            [t("pay.upgradeNote"), t("pay.sameEnd")],
            paid,
          ]}
          onClose={onClose}
        >
          {t("pay.upgradedText", { from: planName(order.from), to: planName(order.plan) })}
        </Outcome>
      );
    case "wallet":
      return (
        <Outcome
          title={t(order.team ? "pay.teamRecharged" : "pay.recharged")}
          facts={[
            paid,
            [t("recharge.credits"), `+${credits(order.purchase.amountFen)}`],
            [t(order.team ? "pay.teamBalance" : "billing.currentBalance"), balance],
          ]}
          onClose={onClose}
        >
          {t(order.team ? "pay.teamRechargedText" : "pay.rechargedText")}
        </Outcome>
      );
    case "seats":
      return (
        <Outcome
          title={t("pay.seated")}
          facts={[
            [t("teamSeats.plan"), order.name],
            ...(order.lines.length > 1
              ? order.lines.map(({ plan, count }): [string, string] => [
                  planName(plan.name),
                  t("teamSeats.count", { count }),
                ])
              : []),
            order.time,
            [t("teamSeats.seats"), t("teamSeats.count", { count: order.count })],
            [t("teamSeats.bonus"), credits(order.bonusFen)],
            paid,
          ]}
          onClose={onClose}
        >
          {t("pay.seatedText", { count: order.count, name: order.name })}
        </Outcome>
      );
  }
}
