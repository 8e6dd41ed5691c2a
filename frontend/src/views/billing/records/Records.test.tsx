import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { refusal } from "../../../../test/fakeService";
import { fillSamples } from "../../../../test/samples";
import { bridge, service } from "../../../../test/setup";
import { show } from "../../../../test/show";
import { Records } from "./Records";

const click = async (name: string | RegExp, role = "button") =>
  userEvent.click(await screen.findByRole(role, { name }));
const row = (text: string | RegExp) => within(screen.getAllByText(text)[0]!.closest("li")!);

const titles = [
  {
    id: "1",
    name: "云杉软件",
    kind: "company",
    invoiceType: "special",
    taxNo: "91330100MA2B1C2D3E",
    isDefault: true,
  },
  { id: "2", name: "林小姐", kind: "personal", invoiceType: "general", taxNo: "", isDefault: false },
].map((title) => ({
  email: "",
  address: "杭州",
  phone: "1",
  bankName: "b",
  bankAccount: "2",
  ...title,
}));

beforeEach(() => {
  fillSamples(bridge, service);
  service.answer("GET /api/billing/invoices", { enabled: true, titles, applications: [] });
});

test("an unpaid order can be paid or closed, and a failure only reads the records again", async () => {
  service.answer("POST /api/billing/order/00000001-77aa-4b1e/pay", { payUrl: "https://pay.example/1" });
  service.answer("POST /api/billing/order/00000001-77aa-4b1e/cancel", () => refusal(400, "paid", "已付款"));
  show(<Records title="记录" />);
  await click("继续支付");
  await waitFor(() => expect(service.requestsTo("GET /api/billing/records")).toHaveLength(2));
  expect(bridge.calls.at(-1)).toMatchObject({ name: "desktop_route_fetch" });
  expect(bridge.calls.find(({ name }) => name === "plugin:opener|open_url")!.args).toEqual({
    url: "https://pay.example/1",
  });
  await click("关闭订单");
  await waitFor(() => expect(service.requestsTo("GET /api/billing/records")).toHaveLength(3));
});

test("each order tells what became of the money", async () => {
  show(<Records title="记录" />);
  await screen.findByText("退款处理中");
  row("退款处理中").getByText("该笔订单未能开通服务");
  row("退款处理中").getByText(/加量包 · 标准月度套餐 · 3 份 · 支付宝/);
  row("部分退款").getByText("已退款 ¥40.00(共 ¥99.00);订阅与加量包仅在全额退款时收回。");
  row("已兑换").getByText("标准月度套餐");
});

test("payments are put on one invoice, for a person without the company's data", async () => {
  service.answer("POST /api/billing/invoices", { id: "a1" });
  show(<Records title="记录" />);
  await click("申请发票");
  expect(await screen.findAllByRole("checkbox")).toHaveLength(2);
  await click("选择全部可开票记录");
  await screen.findByText("已选 2 笔 · 合计 ¥198.00");
  await click("填写发票抬头");
  await userEvent.selectOptions(await screen.findByLabelText("选择发票抬头"), "林小姐");
  service.answer("GET /api/billing/invoices", {
    enabled: true,
    titles,
    applications: [
      {
        id: "a1",
        status: "issued",
        amountFen: 19_800,
        title: titles[1],
        createdAt: "2026-03-09T03:00:00Z",
        fileAvailable: true,
        fileUrl: "https://files.example/a1.pdf",
        orderIds: ["00000000-77aa-4b1e"],
      },
    ],
  });
  await click("提交开票申请");
  expect(service.requestsTo("POST /api/billing/invoices")[0]!.body).toEqual({
    orderIds: ["00000000-77aa-4b1e", "00000004-77aa-4b1e"],
    title: {
      kind: "personal",
      invoiceType: "general",
      name: "林小姐",
      taxNo: "",
      email: "",
      address: "",
      phone: "",
      bankName: "",
      bankAccount: "",
    },
    saveAsDefault: false,
  });

  bridge.answerShell("dialog|save", () => "/home/me/发票.pdf");
  bridge.answer("download_invoice_pdf", () => {
    throw "下载发票失败(HTTP 404)";
  });
  await click("下载发票");
  await screen.findByText("下载发票失败(HTTP 404)");
  expect(bridge.callsOf("download_invoice_pdf")).toEqual([
    { url: "https://files.example/a1.pdf", destination: "/home/me/发票.pdf" },
  ]);
});

test("more than fits on one invoice can't be asked for", async () => {
  service.answer("GET /api/billing/invoices", { enabled: true, titles, maxAmountFen: 10_000 });
  show(<Records title="记录" />);
  await click("申请发票");
  await click("选择全部可开票记录");
  expect(await screen.findByRole("button", { name: "超过单张限额" })).toHaveProperty("disabled", true);
});
