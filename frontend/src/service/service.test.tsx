import { act, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { App } from "../../test/app";
import type { FakeCodex } from "../../test/fakeCodex";
import { fillSamples } from "../../test/samples";
import { proxyEvent, sampleRollups } from "../../test/sampleUsage";
import { bridge, service } from "../../test/setup";
import { codexRestart } from "../codex/restart";
import { place } from "../navigation";
import { queries } from "../queries";
import { workspaceId } from "../session/session";
import { restoreSession } from "../signin/lifecycle";
import { korvelService } from "./control";

let codex: FakeCodex;

beforeEach(async () => {
  codex = fillSamples(bridge, service);
  place.set({ view: "overview", target: null, visit: 0 });
  await restoreSession();
  render(<App />);
  await screen.findByRole("heading", { name: "服务已开启" });
});

const click = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));

test("the tray's menu turns the service off after a question, and on again", async () => {
  bridge.emit("tray-service-toggle", null);
  bridge.emit("tray-service-toggle", null);
  await click("取消");
  expect(codex.requestsGoTo).toBe("korvel");
  bridge.emit("tray-service-toggle", null);
  await click("关闭服务");
  await screen.findByRole("heading", { name: "服务已关闭" });
  expect(codex.requestsGoTo).toBe("elsewhere");

  bridge.emit("tray-service-toggle", null);
  await screen.findByRole("heading", { name: "服务已开启" });
  expect(codex.requestsGoTo).toBe("korvel");
  await screen.findByText("已开启 Korvel 中转");
  expect(screen.queryByText("已关闭 Korvel 中转")).toBeNull();
  expect(bridge.callsOf("set_tray_active").map(({ active }) => active)).toEqual([true, false, true]);
  expect(bridge.callsOf("set_tray_account").at(-1)!.account).toMatchObject({
    userLabel: "13800138000",
    window5hPercent: 58,
    walletLabel: "余额 1,285,000 算力",
  });
});

test("the tray's menu also turns the service off while Codex waits for a network", async () => {
  bridge.answer("desktop_route_fetch", () => {
    throw JSON.stringify({ cause: "timeout", route: null });
  });
  await act(() => korvelService.start());
  bridge.emit("tray-service-toggle", null);
  await click("关闭服务");
  await screen.findByRole("heading", { name: "服务已关闭" });
  expect(codex.requestsGoTo).toBe("elsewhere");
  expect(bridge.callsOf("set_tray_active").map(({ active }) => active)).toEqual([true, false]);
});

test("changed settings call for a restart only while the ChatGPT application runs", async () => {
  const isSuggested = () => screen.queryByText(/需重启后生效/) !== null;
  const changeSettings = () => act(() => codexRestart.noteSettings());
  act(() => codexRestart.needed.set(null));
  await changeSettings();
  expect(isSuggested()).toBe(false);

  act(() => codexRestart.needed.set("switch"));
  await changeSettings();
  expect(isSuggested()).toBe(true);
  act(() => bridge.emit("codex-proxy-event", proxyEvent({ status: 200 })));
  expect(isSuggested()).toBe(false);

  vi.useFakeTimers({ shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  bridge.answer("codex_app_running", () => true);
  await changeSettings();
  act(() => bridge.emit("codex-proxy-event", proxyEvent({ status: 200 })));
  expect(isSuggested()).toBe(true);
  await act(() => vi.advanceTimersByTimeAsync(3_000));
  expect(isSuggested()).toBe(true);
  bridge.answer("codex_app_running", () => false);
  await act(() => vi.advanceTimersByTimeAsync(3_000));
  expect(isSuggested()).toBe(false);
});

test("what the gateway says about the account is read one by one, each once", async () => {
  const gate = (code: string, more = {}) => act(() => bridge.emit("codex-proxy-gate", { code, ...more }));
  gate("model_entitlement_downgraded");
  gate("something_new");
  expect(screen.queryByRole("dialog")).toBeNull();

  gate("invalid_prompt", { request_id: "req-7" });
  gate("invalid_prompt", { request_id: "req-8" });
  gate("account_disabled");
  const dialog = await screen.findByRole("dialog", { name: "请求被模型服务拒绝" });
  within(dialog).getByText("req-7");
  await click("知道了");
  await screen.findByRole("dialog", { name: "账号已被停用" });
  await click("知道了");
  expect(screen.queryByRole("dialog")).toBeNull();

  gate("model_entitlement_downgraded", { from_model: "gpt-6", to_model: "gpt-5.5" });
  await screen.findByRole("dialog", { name: "已换用其他模型" });
  await click("知道了");
  gate("model_entitlement_downgraded", { from_model: "gpt-6", to_model: "gpt-5.5" });
  await screen.findByText("当前套餐不包含 gpt-6，这次由 gpt-5.5 回答");
  await waitFor(() => expect(bridge.callsOf("notify_system")).toHaveLength(5));
});

test("who can't pay for the team is sent to its owner", async () => {
  const workspaces = [{ id: "team-1", name: "云杉工作室", role: "member" }];
  service.answer("GET /api/team/workspaces", { workspaces, activeWorkspaceId: "team-1" });
  workspaceId.set("team-1");
  await act(() => queries.refetchQueries({ queryKey: ["team"] }));
  act(() => bridge.emit("codex-proxy-gate", { code: "usage_limit_reached" }));
  await screen.findByText("套餐额度已用尽，请联系团队所有者充值");
});

test("the used amounts follow each request of Codex", async () => {
  const lines = sampleRollups.at(-1)!.lines.map((line) => ({ ...line, requests: 700 }));
  bridge.answer("read_proxy_usage_rollups", () => [{ ...sampleRollups.at(-1)!, lines }]);
  act(() => bridge.emit("codex-proxy-event", proxyEvent({ status: 200 })));
  await screen.findByText("1,400");
});
