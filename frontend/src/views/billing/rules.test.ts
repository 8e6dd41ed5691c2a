import { expect, test } from "vitest";
import type { Plan, Subscription } from "../../account/overview";
import {
  discountOf,
  groupsOf,
  modeOf,
  perMonth,
  rechargeFen,
  recommended,
  seatOrder,
  seatUntil,
  upgradeTarget,
  worthOf,
} from "./rules";
import { samplePlans } from "./samples";

const plan = (periodDays: number, priceFen: number, tier: string | null = "标准"): Plan => ({
  id: `${tier}-${periodDays}`,
  name: "套餐",
  tier,
  periodDays,
  priceFen,
  cap5h: 100,
  cap1w: 500,
});
const month = plan(30, 10_000);

test.each<[string, number, object | null]>([
  ["ten months' price", 100_000, { freeMonths: 2, off: 17, rate: 8.3 }],
  ["eleven months' price", 110_000, { freeMonths: 1, off: 8, rate: 9.2 }],
  ["no whole months free", 105_000, { freeMonths: 0, off: 13, rate: 8.8 }],
  ["nothing saved", 120_000, null],
])("a year against twelve months: %s", (_, price, discount) => {
  const year = plan(365, price);
  expect(discountOf(year, groupsOf([year, month])[0]!)).toEqual(discount);
});

test("a tier that begins with a quarter gives away no quarters as months", () => {
  const [quarter, year] = [plan(90, 30_000), plan(365, 90_000)];
  expect(discountOf(year, groupsOf([quarter, year])[0]!)).toMatchObject({ freeMonths: 0, rate: 7.5 });
  expect(perMonth(quarter)).toBe(10_000);
});

test("the plan that saves most is recommended, the first of equals", () => {
  const [half, year] = [plan(180, 54_000), plan(365, 108_000)];
  expect(recommended(groupsOf([month, half, year])[0]!)).toBe(half);
  expect(recommended(groupsOf([month])[0]!)).toBeNull();
});

test("a tier is the user's own, above it or below it by its price for a day", () => {
  const own = samplePlans.find(({ id }) => id === "进阶-30")!;
  const groups = groupsOf(samplePlans);
  const modes = (change: Partial<Subscription>) =>
    groups.map((group) =>
      modeOf(group, { active: true, plan: own, isTrial: false, expiresAt: null, ...change }, samplePlans),
    );
  expect(modes({})).toEqual(["downgrade", "current", "upgrade"]);
  expect(modes({ isTrial: true })).toEqual(["buy", "buy", "buy"]);
  expect(modes({ active: false })).toEqual(["buy", "buy", "buy"]);
  expect(upgradeTarget(groups[2]!, own).id).toBe("加强-30");
  expect(upgradeTarget(groups[2]!, { ...own, periodDays: 90 }).id).toBe("加强-365");
});

test.each([
  ["0.5", null],
  ["1", 100],
  ["19.99", 1_999],
  ["1.1.1", null],
  ["", null],
])("%j yuan are %j fen", (typed, fen) => {
  expect(rechargeFen(typed)).toBe(fen);
});

test("what an amount is worth is told in round figures", () => {
  expect(worthOf(100, 10)).toEqual({ characters: "356", talks: "0" });
  expect(worthOf(20_000, 10)).toEqual({ characters: "7.1万", talks: "28" });
  expect(worthOf(2_000_000, 100)).toEqual({ characters: "7,117万", talks: "2.9万" });
});

const now = Date.parse("2026-03-01T00:00:00Z");
const inDays = (days: number) => now + days * 86_400_000;

test("a seat that joins later costs the days that are left, rounded up", () => {
  expect(seatUntil(inDays(10.2), 29_900, now)).toBe(10_964);
  expect(seatUntil(inDays(-1), 29_900, now)).toBe(0);
  expect(seatUntil(null, 29_900, now)).toBe(0);
});

test("a team begins with two seats, and gets a tenth into its wallet", () => {
  const seat = plan(30, 20_000);
  const order = (count: number, operation: "initial" | "add" | "renew" = "initial", end = inDays(15)) =>
    seatOrder({ operation, seats: [{ plan: seat, count }], months: 3, end }, now);
  expect(order(1)).toMatchObject({ payable: false, least: 2 });
  expect(order(2)).toMatchObject({ payable: true, totalFen: 120_000, bonusFen: 12_000 });
  expect(order(1, "add")).toMatchObject({ payable: true, totalFen: 10_000 });
  expect(order(1, "add", inDays(-1))).toMatchObject({ payable: false });
  expect(order(0, "renew")).toMatchObject({ payable: false, totalFen: 0 });
});
