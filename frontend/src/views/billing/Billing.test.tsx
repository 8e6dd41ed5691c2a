import { screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { refusal } from "../../../test/fakeService";
import { fillSamples } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { workspaceId } from "../../session/session";
import Billing from "./Billing";

const opened = () =>
  bridge.calls.filter(({ name }) => name === "plugin:opener|open_url").map(({ args }) => args.url);
const click = async (name: string | RegExp, role = "button") =>
  userEvent.click(await screen.findByRole(role, { name }));
const agree = () => click("我已阅读并同意", "checkbox");

const account = (subscription: object | null) =>
  service.answer("GET /api/account/overview", {
    account: { balance: { amountFen: 12_850 } },
    subscription,
    usage: null,
  });

beforeEach(() => {
  fillSamples(bridge, service);
  localStorage.setItem("korvel.rechargeIntro.v1", "1");
  workspaceId.set("personal");
});

test("a plan is bought once, however often one clicks, and only after agreeing", async () => {
  account(null);
  show(<Billing target={null} />);
  await click("支付 ¥990.00");
  const confirm = await screen.findByRole("button", { name: "确认并打开支付宝" });
  expect(confirm).toHaveProperty("disabled", true);
  await agree();
  await userEvent.dblClick(confirm);
  await screen.findByText("去浏览器完成支付");
  expect(service.requestsTo("POST /api/subscription/subscribe").map(({ body }) => body)).toEqual([
    { planId: "标准-365" },
  ]);
  expect(opened()).toEqual(["https://pay.example/order-1"]);

  await screen.findByText("订阅成功");
  await click("完成");
  await screen.findByRole("radio", { name: "余额充值" });
});

test("what can't be paid says why, and the dialog stays for another try", async () => {
  account(null);
  const answers = [
    refusal(400, "active_sub", "当前套餐到期后可重新购买。"),
    { orderId: "o", amountFen: 9_900, payUrl: "javascript:alert(1)" },
  ];
  service.answer("POST /api/subscription/subscribe", () => answers.shift());
  show(<Billing target={null} />);
  await click("支付 ¥99.00");
  await agree();
  await click("确认并打开支付宝");
  await screen.findByText("当前套餐到期后可重新购买。");
  await click("确认并打开支付宝");
  await screen.findByText(/^支付暂时无法发起/);
  expect(opened()).toEqual([]);
});

test.each([
  ["expired", null, "这笔订单已过期，没有生效。需要的话请重新购买。", "取消"],
  ["paid", "pending", "支付已完成,但本次开通未成功", "完成"],
])("an order that ends %s with the exception %s says so", async (status, exceptionState, text, back) => {
  account(null);
  service.answer("GET /api/billing/order/order-1", { orderId: "order-1", status, exceptionState });
  service.answer("POST /api/billing/recharge", {
    orderId: "order-1",
    amountFen: 1_999,
    payUrl: "https://pay.example/order-1",
  });
  show(<Billing target="recharge" />);
  const amount = await screen.findByLabelText("充值金额（元）");
  await userEvent.type(amount, "0.5");
  await screen.findByText("最低充值金额 ¥1。");
  expect(screen.getByRole("button", { name: "请输入金额" })).toHaveProperty("disabled", true);
  await userEvent.clear(amount);
  await userEvent.type(amount, "¥19.99{Enter}");
  await agree();
  await click("确认并打开支付宝");
  await screen.findByText(text);
  expect(service.requestsTo("POST /api/billing/recharge")[0]!.body).toEqual({
    amountFen: 1_999,
    method: "alipay",
  });
  await click(back);
  await screen.findByLabelText("充值金额（元）");
});

test("an upgrade shows what is offset and what is left to pay", async () => {
  show(<Billing target="plans" />);
  await click("进阶套餐", "radio");
  await click("补差价升级 · ¥133.34");
  const dialog = within(await screen.findByRole("dialog", { name: "升级到 进阶月度套餐" }));
  dialog.getByText("-¥66.00");
  dialog.getByText("¥199.34");
  dialog.getByText(/升级后实际上限为 220,000 \/ 1,100,000 算力/);
  await agree();
  await click("确认升级 · 支付 ¥133.34");
  await screen.findByText("已从「标准月度套餐」升级到「进阶月度套餐」。");
});

test("boost packs raise the limits, until an upgrade is the better bargain", async () => {
  show(<Billing target="boost" />);
  await userEvent.type(await screen.findByRole("textbox", { name: "份数" }), "{Backspace}6");
  screen.getByText(/^60,000 → 120,000 算力/);
  expect(screen.queryByText(/更划算/)).toBeNull();
  await click("增加");
  screen.getByText("升级到 进阶月度套餐 更划算");
  await agree();
  await click("支付 ¥140.00");
  await screen.findByText("加量成功");
  expect(service.requestsTo("POST /api/subscription/boost")[0]!.body).toEqual({ packs: 7 });
});

test("a team buys its first seats for some months", async () => {
  workspaceId.set("team-1");
  service.answer("GET /api/team/workspaces/team-1/billing", { seats: [], balance: { amountFen: 0 } });
  show(<Billing target="plans" />);
  const more = async (name: string) =>
    userEvent.click(within(await screen.findByRole("group", { name })).getByRole("button", { name: "增加" }));
  await more("进阶月度套餐 席位");
  await screen.findByText("至少选择 2 个席位后才能支付。");
  await more("加强月度套餐 席位");
  await more("订购时长");
  await click("支付 ¥1796.00");
  await screen.findByText("2 款席位套餐 · 2 个团队席位 · 2 个月");
  await agree();
  await click("确认并打开支付宝");
  await screen.findByText("团队席位已开通");
  expect(service.requestsTo("POST /api/team/seats/subscribe")[0]!.body).toEqual({
    operation: "initial",
    items: [
      { planId: "进阶-30", seatCount: 1 },
      { planId: "加强-30", seatCount: 1 },
    ],
    monthCount: 2,
  });
});
