import { act, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { fillSamples, user } from "../../../test/samples";
import { proxyEvent } from "../../../test/sampleUsage";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { dateText, day } from "../../format";
import { session } from "../../session/session";
import Usage from "./Usage";

beforeEach(() => {
  fillSamples(bridge, service);
  session.set({ phase: "signedIn", current: { token: "t1", user } });
});

const choose = async (name: string) => userEvent.click(await screen.findByRole("radio", { name }));
const ranges = () => service.requestsTo("GET /api/usage/summary").map(({ path }) => path.split("range=")[1]);

test("the account's usage, for the last days, today and dates of one's own", async () => {
  show(<Usage />);
  await screen.findByText("6,900,000");
  await userEvent.hover(
    screen.getAllByRole("listitem", { name: /1,284,000 tokens · 21,400 算力/ })[0]!.firstElementChild!,
  );
  expect(screen.getByRole("tooltip").textContent).toContain(dateText(new Date()));

  await choose("今天");
  expect(await screen.findByLabelText("14:00 · 402,000 tokens · 6,700 算力")).toBeTruthy();

  await choose("自定义");
  await screen.findByText("请选择起止日期查看用量");
  const today = new Date();
  await userEvent.click(screen.getByRole("button", { name: day(today.getTime()) }));
  expect(ranges()).toEqual(["7d"]);
  await userEvent.click(screen.getByRole("button", { name: day(today.getTime()) }));
  await screen.findByText("总花费");
  expect(ranges()).toEqual(["7d", `${dateText(today)}~${dateText(today)}`]);
});

test("no connection, no usage", async () => {
  bridge.answer("failover_network_route", () => null);
  bridge.answer("desktop_route_fetch", () => {
    throw JSON.stringify({ cause: "timeout", route: null });
  });
  show(<Usage />);
  await screen.findByText("未连接中转站,暂无用量数据");
});

test("a relay service's usage is what this computer counted; a forgotten choice ends", async () => {
  const { unmount } = show(<Usage />);
  await choose("云雀");
  await screen.findByText("费用请在该服务商处查询");
  const table = within(screen.getByRole("table"));
  expect(table.getByRole("row", { name: /未知模型/ }).textContent).toBe(
    "未知模型78288,0006,30090,000294,300",
  );
  expect(localStorage["korvel.usageScope"]).toBe("r1");
  unmount();

  localStorage["korvel.usageScope"] = "gone";
  show(<Usage />);
  await screen.findByText("总花费");
  expect(localStorage["korvel.usageScope"]).toBeUndefined();
});

test("requests appear while they run, and say why they failed", async () => {
  bridge.answer("codex_proxy_recent_events", () => []);
  show(<Usage />);
  await screen.findByText("还没有请求");
  const tell = (values: Parameters<typeof proxyEvent>[0]) =>
    act(() => bridge.emit("codex-proxy-event", proxyEvent(values)));
  tell({ kind: "start", model: "gpt-5.5" });
  tell({ kind: "phase", phase: "reasoning" });
  await screen.findByText("思考中");
  tell({ status: 502, failure: "net_timeout", durMs: 15_020 });
  expect(await screen.findByText("连接服务器超时")).toBeTruthy();
  await userEvent.hover(screen.getByText("失败"));
  expect(screen.getByRole("tooltip").textContent).toMatch(/^故障代码 net_timeout\(HTTP 502\)/);
});
