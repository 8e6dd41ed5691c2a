import { expect, test } from "vitest";
import { invoiceable, toggled, toggledAll } from "./rules";
import type { PaymentRecord } from "./service";

const paid: PaymentRecord = {
  orderId: "1",
  amountFen: 100,
  createdAt: "2026-03-07T06:05:00Z",
  status: "paid",
  method: "alipay",
};

test.each<[string, Partial<PaymentRecord>, boolean]>([
  ["a paid order", {}, true],
  ["one that waits for its payment", { status: "pending" }, false],
  ["one paid elsewhere", { method: "wechat" }, false],
  ["one that was paid back in part", { refundedFen: 1 }, false],
  ["a gift", { kind: "system_gift" }, false],
  ["one that was not delivered", { exceptionState: "resolved" }, false],
  ["one that has its invoice", { invoiceStatus: "failed" }, false],
])("an invoice for %s: %j", (_, change, fits) => {
  expect(invoiceable({ ...paid, ...change })).toBe(fits);
});

test("no more are ticked than fit on one invoice", () => {
  const eligible = Array.from({ length: 60 }, (_, index) => String(index));
  const all = toggledAll([], eligible, 50);
  expect(all).toEqual(eligible.slice(0, 50));
  expect(toggled(all, "55", 50)).toBe(all);
  expect(toggledAll(all, eligible, 50)).toEqual([]);
  expect(toggled(["1", "2"], "1", 50)).toEqual(["2"]);
});
