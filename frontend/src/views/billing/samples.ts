import type { FakeBridge } from "../../../test/fakeBridge";
import type { FakeService } from "../../../test/fakeService";
import type { PaymentRecord } from "./records/service";

const tiers = [
  { tier: "标准", scenario: "每天写一点代码，偶尔请 Codex 帮忙", month: 9_900, year: 99_000, cap5h: 600 },
  { tier: "进阶", scenario: "Codex 是每天的工作伙伴", month: 29_900, year: 313_950, cap5h: 2_000 },
  { tier: "加强", scenario: "同时开着几个任务，整天不停", month: 59_900, year: 599_000, cap5h: 4_500 },
];

/** Three tiers, each for a month and for a year. */
export const samplePlans = tiers.flatMap(({ tier, scenario, month, year, cap5h }) =>
  [30, 365].map((periodDays) => ({
    id: `${tier}-${periodDays}`,
    name: `${tier}${periodDays === 30 ? "月度" : "年度"}套餐`,
    tier,
    scenario,
    periodDays,
    cap5h,
    cap1w: 5 * cap5h,
    features: ["所有 Codex 模型", "额度用尽后可用余额继续"],
    priceFen: periodDays === 30 ? month : year,
  })),
);

/** One payment for each way in which an order can end. */
const samplePayments: PaymentRecord[] = (
  [
    { kind: "plan", status: "paid", planName: "标准月度套餐" },
    { kind: "wallet", status: "pending" },
    { kind: "boost", status: "paid", planName: "标准月度套餐", boostPacks: 3, exceptionState: "pending" },
    { kind: "wallet", status: "paid", refundedFen: 4_000 },
    { kind: "upgrade", status: "paid", planName: "进阶月度套餐" },
    { kind: "wallet", status: "expired" },
  ] as const
).map((record, index) => ({
  orderId: `0000000${index}-77aa-4b1e`,
  amountFen: 9_900,
  method: "alipay",
  createdAt: `2026-03-0${9 - index}T02:00:00Z`,
  ...record,
}));

/**
 * Fills the fake account service with samples. It reports an order as paid when the page asks for the order's
 * state the second time.
 */
export default function fill(_: FakeBridge, service: FakeService) {
  const orders = new Map<string, { amountFen: number; looks: number }>();
  const sell = (amountFen: number) => {
    const orderId = `order-${orders.size + 1}`;
    orders.set(orderId, { amountFen, looks: 0 });
    const answer = { orderId, amountFen, payUrl: `https://pay.example/${orderId}` };
    service.answer(`GET /api/billing/order/${orderId}`, () => {
      const order = orders.get(orderId)!;
      return { orderId, amountFen, status: ++order.looks > 1 ? "paid" : "pending" };
    });
    return answer;
  };
  const priceOf = (body: unknown) =>
    samplePlans.find(({ id }) => id === (body as { planId: string }).planId)!.priceFen;
  const expiresAt = "2099-03-01T00:00:00Z";

  service
    .answer("GET /api/subscription/plans", { plans: samplePlans })
    .answer("GET /api/billing/pricing", { estimate: { model: "gpt-5.5", tokensPerCredit: 10 } })
    .answer("POST /api/subscription/subscribe", ({ body }) => sell(priceOf(body)))
    .answer("POST /api/subscription/upgrade/preview", {
      upgradable: true,
      quote: {
        fromPlanName: "标准月度套餐",
        toPlanName: "进阶月度套餐",
        expiresAt,
        remainingDays: 20,
        diffFen: 13_334,
        refundFen: 6_600,
        boostPacks: 2,
        boostCap5h: 200,
        boostCap1w: 1_000,
      },
    })
    .answer("POST /api/subscription/upgrade", () => sell(13_334))
    .answer("GET /api/subscription/boost/preview", {
      perPackFen: 2_000,
      remainingDays: 20,
      planName: "标准月度套餐",
      expiresAt,
      currentCap5h: 600,
      currentCap1w: 3_000,
      afterCap5h: 700,
      afterCap1w: 3_500,
      boostPacksOwned: 0,
      upgradeOption: { planName: "进阶月度套餐", upgradeFen: 13_334, afterCap1w: 10_000, thresholdPacks: 7 },
    })
    .answer("POST /api/subscription/boost", ({ body }) => sell(2_000 * (body as { packs: number }).packs))
    .answer("POST /api/billing/recharge", ({ body }) => sell((body as { amountFen: number }).amountFen))
    .answer("POST /api/team/seats/subscribe", () => sell(120_000))
    .answer("GET /api/billing/records", { items: samplePayments })
    .answer("GET /api/billing/redeem/records", {
      items: [{ id: "1", redeemedAt: "2026-03-05T02:00:00Z", type: "plan", planName: "标准月度套餐" }],
    });
}
