import { onlineManager } from "@tanstack/react-query";
import { act, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { App } from "../../test/app";
import { fillSamples } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import type { NotificationTarget } from "../native/contract";
import { openView, place, useLeaveGuard } from "../navigation";
import { queries } from "../queries";
import { workspaceId } from "../session/session";
import { restoreSession } from "../signin/lifecycle";
import { reportRenderError } from "./ErrorBoundary";
import { keepWindowFitted } from "./windowSize";

const heading = (name: string) => screen.findByRole("heading", { level: 1, name });

beforeEach(async () => {
  fillSamples(bridge, service);
  place.set({ view: "overview", target: null, visit: 0 });
  await restoreSession();
});

test("a signed-in user works in the wide window, and signs out to the small one", async () => {
  keepWindowFitted();
  render(<App />);
  await heading("概览");
  expect(await screen.findByText("新的备用线路已上线")).toBeTruthy();
  const sizes = () =>
    bridge.calls.filter((call) => call.name === "plugin:window|set_size").map((call) => call.args["height"]);
  expect(sizes()).toEqual([780]);
  expect(bridge.callsOf("presence_heartbeat_start")[0]).toMatchObject({ token: "t1" });

  await userEvent.click(screen.getByTitle("账号"));
  await userEvent.click(screen.getByRole("menuitem", { name: "设置" }));
  await userEvent.click(await screen.findByRole("button", { name: "退出登录" }));
  await userEvent.click(screen.getAllByRole("button", { name: "退出登录" }).at(-1)!);
  await heading("登录 Korvel");
  expect(sizes()).toEqual([780, 720]);
  expect(bridge.callsOf("clear_relay_config")).toHaveLength(1);
  expect(bridge.callsOf("presence_heartbeat_stop")).toHaveLength(1);
});

test("a system that calls itself offline keeps no view waiting", async () => {
  onlineManager.setOnline(false);
  onTestFinished(() => onlineManager.setOnline(true));
  render(<App />);
  await screen.findByText("新的备用线路已上线");
});

test("the keyboard walks round the account's menu and leaves it where it came from", async () => {
  render(<App />);
  await screen.findByText("新的备用线路已上线");
  const button = screen.getByTitle("账号");
  button.focus();
  const focused = () => document.activeElement!.textContent;
  await userEvent.keyboard("{Enter}{ArrowUp}");
  expect(focused()).toBe("关于 Korvel");
  await userEvent.keyboard("{ArrowDown}");
  expect(focused()).toBe("个人");
  await userEvent.keyboard("{Escape}");
  expect([document.activeElement, screen.queryByRole("menu")]).toEqual([button, null]);
});

test("a team and its owner's entries in the side bar are known before the service answers", async () => {
  workspaceId.set("team-1");
  const { unmount } = render(<App />);
  await screen.findByRole("button", { name: "套餐与充值" });
  unmount();
  queries.clear();
  service.answer("GET /api/team/workspaces", () => new Promise(() => {}));
  render(<App />);
  await heading("概览");
  screen.getByRole("button", { name: "套餐与充值" });
  expect(screen.getByTitle("账号").textContent).toContain("云杉工作室");
});

test("an answer that can't be drawn costs a card, a view that can't be drawn leaves the others within reach", async () => {
  service.answer("GET /api/announcements", { items: [null] });
  bridge.answer("read_proxy_usage_rollups", () => [null!]);
  render(<App />, { onCaughtError: reportRenderError });
  await screen.findByText("暂时读不到公告");
  await screen.findByText("账户");
  expect(service.reports).toContainEqual(expect.objectContaining({ kind: "render" }));
  await userEvent.click(screen.getByRole("button", { name: "用量" }));
  await heading("页面出了点问题");
  await userEvent.click(screen.getByRole("button", { name: "概览" }));
  await heading("概览");
});

test("each click on a notification is followed once", async () => {
  const clicks: { id: string; target: NotificationTarget }[] = [];
  bridge.answer("pending_notification_activation", () => clicks[0] ?? null);
  bridge.answer("acknowledge_notification_activation", () => (clicks.shift(), null));
  render(<App />);
  await heading("概览");
  await act(() => openView("lab"));
  const visits = () => place.get().visit;
  const before = visits();

  clicks.push({ id: "1", target: { view: "recharge" } }, { id: "1", target: { view: "overview" } });
  bridge.emit("notification-activation", null);
  bridge.emit("notification-activation", null);
  await waitFor(() => expect(bridge.callsOf("acknowledge_notification_activation")).toHaveLength(2));
  expect(place.get()).toMatchObject({ view: "billing", target: "recharge", visit: before + 1 });
});

test("a busy page stays, and one with unsaved changes asks first", async () => {
  const Editor = ({ busy }: { busy: boolean }) => (useLeaveGuard({ busy, unsaved: true }), null);
  const page = (busy: boolean) => (
    <>
      <App />
      <Editor busy={busy} />
    </>
  );
  const { rerender } = render(page(true));
  await heading("概览");
  await act(async () => expect(await openView("lab")).toBe("busy"));
  await userEvent.click(await screen.findByRole("button", { name: "知道了" }));

  rerender(page(false));
  const leave = async (answer: string) => {
    const opened = openView("lab");
    await userEvent.click(await screen.findByRole("button", { name: answer }));
    return opened;
  };
  expect(await leave("继续编辑")).toBe("kept");
  expect(await leave("放弃更改")).toBe("opened");
  await heading("更多功能");
});
