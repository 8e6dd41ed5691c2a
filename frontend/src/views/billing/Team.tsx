import { useQuery } from "@tanstack/react-query";
import { type ReactNode, useState } from "react";
import type { Plan, Workspace } from "../../account/overview";
import { isActive, type Seat, teamBillingQuery } from "../../account/team";
import { credits, day, yuan } from "../../format";
import { t } from "../../i18n";
import { Answer } from "../../ui/Answer";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Figure } from "../../ui/Figure";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { Stepper } from "../../ui/Stepper";
import type { OpenOrder } from "./OrderCard";
import { Facts, PaymentDialog } from "./payment";
import { Limits } from "./Plans";
import { Recharge } from "./Recharge";
import { Records } from "./records/Records";
import { bonusOf, planName, type SeatOperation, seatOrder, seatPlans, seatRole, seatUntil } from "./rules";
import { buy, plansQuery, type SeatPurchase } from "./service";

interface Props {
  team: Workspace;
  target: string | null;
  /** The card of an open order, shown instead of the tabs. */
  openOrder: ReactNode;
  onOrder: (order: OpenOrder) => void;
}

export function TeamShelves({ team, target, openOrder, onOrder }: Props) {
  const billing = useQuery(teamBillingQuery(team.id));
  const active = (billing.data?.seats ?? []).filter((seat) => isActive(seat));
  const end = active.length ? Math.max(...active.map((seat) => Date.parse(seat.expiresAt))) : null;
  const assigned = active.filter((seat) => seat.assignedUserId).length;
  const known = (text: string) => (billing.data ? text : "—");
  const [tab, setTab] = useState<"seats" | "wallet">(target === "recharge" ? "wallet" : "seats");
  return (
    <>
      <Card title={t("teamBilling.title")}>
        <dl className="grid grid-cols-2 gap-4 min-[1000px]:grid-cols-4">
          <Figure name={t("teamBilling.seats")} value={known(String(active.length))} />
          <Figure
            name={t("teamBilling.binding")}
            value={known(t("teamBilling.assigned", { assigned, unassigned: active.length - assigned }))}
          />
          <Figure name={t("teamBilling.end")} value={known(end ? day(end) : t("teamBilling.noSeats"))} />
          <Figure
            name={t("teamBilling.wallet")}
            value={known(credits(billing.data?.balance.amountFen ?? 0))}
          />
        </dl>
      </Card>
      {openOrder || (
        <>
          <div>
            <SegmentedControl
              label={t("teamBilling.title")}
              value={tab}
              options={[
                { value: "seats", label: t("teamBilling.tabSeats") },
                { value: "wallet", label: t("teamBilling.tabWallet") },
              ]}
              onChange={setTab}
            />
          </div>
          {tab === "wallet" ? (
            <Recharge team onBought={(purchase) => onOrder({ kind: "wallet", purchase, team: true })} />
          ) : (
            <Card title={t("teamBilling.tabSeats")}>
              <Answer query={billing} failed={t("sub.failed")} offline={t("sub.offline")} heightKey="seats">
                {() => <SeatShelf active={active} end={end} onOrder={onOrder} />}
              </Answer>
            </Card>
          )}
        </>
      )}
      <Records title={t("history.teamTitle")} includeRedeem={false} />
    </>
  );
}

interface SeatShelfProps {
  /** The team's current seats. All of them end at the same time, which is `end`. */
  active: Seat[];
  end: number | null;
  onOrder: (order: OpenOrder) => void;
}

function SeatShelf({ active, end, onOrder }: SeatShelfProps) {
  const query = useQuery(plansQuery);
  const [renews, setRenews] = useState(false);
  const [counts, setCounts] = useState<Record<string, number>>({});
  const [months, setMonths] = useState(1);
  const [paying, setPaying] = useState(false);
  const operation: SeatOperation = end === null ? "initial" : renews ? "renew" : "add";
  return (
    <Answer query={query} failed={t("sub.failed")} offline={t("sub.offline")} heightKey="seatPlans">
      {(all) => {
        const plans = seatPlans(all);
        const seats =
          operation === "renew"
            ? seatsByPlan(active)
            : plans.map((plan) => ({ plan, count: counts[plan.id] ?? 0 }));
        const order = seatOrder({ operation, seats, months, end });
        const { lines, count, totalFen } = order;
        const name =
          lines.length === 1
            ? planName(lines[0]!.plan.name)
            : t("teamSeats.several", { count: lines.length });
        const item =
          operation === "renew"
            ? t("teamSeats.itemRenew", { count, months })
            : operation === "add"
              ? t("teamSeats.itemAdd", { name, count, date: day(end!) })
              : t("teamSeats.itemInitial", { name, count, months });
        const pay = async () => {
          const purchase = await buy<SeatPurchase>("/api/team/seats/subscribe", {
            operation,
            ...(operation !== "renew" && {
              items: lines.map(({ plan, count }) => ({ planId: plan.id, seatCount: count })),
            }),
            ...(operation !== "add" && { monthCount: months }),
          });
          onOrder({
            kind: "seats",
            purchase,
            name,
            count,
            lines,
            bonusFen: purchase.bonusFen ?? bonusOf(purchase.amountFen),
            time:
              operation === "add"
                ? [t("pay.until"), day(purchase.targetExpiresAt ?? end!)]
                : [t("teamSeats.months"), t("teamSeats.monthCount", { months })],
          });
        };
        return (
          <div className="flex flex-col gap-4">
            {end !== null && (
              <div>
                <SegmentedControl
                  label={t("teamBilling.tabSeats")}
                  value={renews ? "renew" : "add"}
                  options={[
                    { value: "add", label: t("teamSeats.add") },
                    { value: "renew", label: t("teamSeats.renew") },
                  ]}
                  onChange={(value) => setRenews(value === "renew")}
                />
              </div>
            )}
            {operation !== "renew" && (
              <ul className="grid gap-3 sm:grid-cols-2">
                {plans.map((plan) => (
                  <SeatCard
                    key={plan.id}
                    plan={plan}
                    price={
                      operation === "add"
                        ? t("teamSeats.priceUntil", {
                            price: yuan(seatUntil(end, plan.priceFen)),
                            date: day(end!),
                          })
                        : t("teamSeats.price", { price: yuan(plan.priceFen) })
                    }
                    count={counts[plan.id] ?? 0}
                    onChange={(count) => setCounts({ ...counts, [plan.id]: count })}
                  />
                ))}
              </ul>
            )}
            {operation === "add" ? (
              <div>
                <div>{t("teamSeats.endTitle")}</div>
                <p className="text-sm text-ink-faint">{t("teamSeats.endText", { date: day(end!) })}</p>
              </div>
            ) : (
              <div className="flex items-center justify-between gap-4">
                <div>
                  <div>{t("teamSeats.months")}</div>
                  <p className="text-sm text-ink-faint">
                    {operation === "renew"
                      ? t("teamSeats.renewText", { count, date: day(end!) })
                      : t("teamSeats.monthsText")}
                  </p>
                </div>
                <Stepper
                  label={t("teamSeats.months")}
                  value={months}
                  least={1}
                  most={36}
                  onChange={setMonths}
                />
              </div>
            )}
            {lines.length > 0 && (
              <Facts
                facts={[
                  ...lines.map(({ plan, count, totalFen }): [string, string] => [
                    `${planName(plan.name)} × ${count}`,
                    yuan(totalFen),
                  ]),
                  [t("teamSeats.bonus"), credits(order.bonusFen)],
                ]}
              />
            )}
            <p className="text-sm text-ink-faint">{t("teamSeats.bonusText")}</p>
            <div className="flex items-center justify-end gap-3">
              {!order.payable && (
                <div className="text-ink-soft">{t("teamSeats.least", { count: order.least })}</div>
              )}
              <Button look="primary" disabled={!order.payable} onClick={() => setPaying(true)}>
                {t("pay.amount", { price: yuan(totalFen) })}
              </Button>
            </div>
            {paying && (
              <PaymentDialog item={item} priceFen={totalFen} onPay={pay} onCancel={() => setPaying(false)} />
            )}
          </div>
        );
      }}
    </Answer>
  );
}

/** Returns how many seats of each plan there are. */
function seatsByPlan(seats: Seat[]) {
  const lines = new Map<string, { plan: Plan; count: number }>();
  for (const { plan } of seats) {
    if (plan) lines.set(plan.id, { plan, count: (lines.get(plan.id)?.count ?? 0) + 1 });
  }
  return [...lines.values()];
}

interface SeatCardProps {
  plan: Plan;
  price: string;
  count: number;
  onChange: (count: number) => void;
}

function SeatCard({ plan, price, count, onChange }: SeatCardProps) {
  const name = planName(plan.name);
  const role = seatRole(plan);
  return (
    <li className="flex flex-col rounded-xl border border-line p-4">
      <h3>{name}</h3>
      <p className="tabular-nums">{price}</p>
      <p className="mt-1 text-sm text-ink-soft">
        {role ? t(role) : plan.scenario || t("teamSeats.roleDefault")}
      </p>
      <Limits plan={plan} className="my-3" />
      <div className="mt-auto flex items-center justify-between">
        <span>{t("teamSeats.seats")}</span>
        <Stepper
          label={`${name} ${t("teamSeats.seats")}`}
          value={count}
          least={0}
          most={99}
          onChange={onChange}
        />
      </div>
    </li>
  );
}
