import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test } from "vitest";
import { fillSamples } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { korvelService } from "../../service/control";
import { serviceGate } from "../../session/gate";
import { session } from "../../session/session";
import { activity } from "../../zelvo/log";
import { allowedProjects } from "../../zelvo/projects";
import { standby } from "../../zelvo/standby";
import RemoteControlCard from "./RemoteControlCard";

beforeEach(() => {
  fillSamples(bridge, service);
  allowedProjects.set([]);
  session.set({ phase: "signedIn", current: { token: "t1", user: { id: "u1", phone: "13800138000" } } });
  korvelService.update({ phase: "active" });
});
afterEach(() => standby.stop());

const press = async (name: string | RegExp, role = "button") =>
  userEvent.click(await screen.findByRole(role, { name }));

test("the user turns it on, allows a project, and phones can come", async () => {
  show(<RemoteControlCard />);
  await screen.findByText("打开右边的开关，这台电脑就会接收手机任务。");
  await press("接收手机任务", "switch");
  await press("确认开启");
  await screen.findByText("手机还不能派发任务");
  await press("允许手机访问 网上商店", "switch");
  await screen.findByText("手机可以连接这台电脑");
  expect(bridge.files["settings.json"]!["remoteControl.allowedCwds.u1"]).toEqual(["/home/me/shop"]);

  await press("接收手机任务", "switch");
  await press("确认关闭");
  await screen.findByText("手机现在连不上这台电脑");
  expect(bridge.callsOf("p2p_stop")).toHaveLength(1);
});

test("with the service off the switch asks for the service first", async () => {
  korvelService.update({ phase: "stopped" });
  show(<RemoteControlCard />);
  await press("接收手机任务", "switch");
  await press("确认开启");
  await screen.findByText("开启服务后才能接收手机任务");
  expect(bridge.callsOf("p2p_start")).toEqual([]);
});

test.each([
  ["goes on", "active"],
  ["gives way meanwhile", "stopped"],
] as const)("with Codex's configuration out of force, a service that %s starts anew", async (_, phase) => {
  serviceGate.open();
  korvelService.update({ enabled: true });
  let replaced = false;
  bridge.answer("dev_tools_status", () => ({
    codex: { installed: true, applied: !replaced || bridge.callsOf("apply_relay_config").length > 0 },
  }));
  show(<RemoteControlCard />);
  await screen.findByText("打开右边的开关，这台电脑就会接收手机任务。");
  replaced = true;
  await press("接收手机任务", "switch");
  await press("确认开启");
  await screen.findByRole("button", { name: "重新开启服务并接收任务" });
  korvelService.update({ phase, enabled: phase === "active" });
  await press("重新开启服务并接收任务");
  await screen.findByText("手机还不能派发任务");
  expect(korvelService.state.get().enabled).toBe(true);
});

test("without Codex it offers the installation", async () => {
  bridge.answer("list_codex_spawn_candidates", () => ({
    paths: [],
    officialAppInstalled: false,
    remedy: "install_cli",
  }));
  show(<RemoteControlCard />);
  await screen.findByRole("heading", { name: "这台电脑还不能执行手机任务" });
  await press("一键安装");
  await screen.findByRole("dialog");
});

test("a phone that has read the code is bound, and can be sent away again", async () => {
  service.answer("GET /api/remote/pairings", []);
  show(<RemoteControlCard />);
  await press("绑定手机");
  const dialog = await screen.findByRole("dialog");
  await within(dialog).findByRole("img", { name: "绑定手机的二维码" });
  expect(service.requestsTo("POST /api/remote/pairings/code")[0]!.body).toEqual({
    desktopLabel: "工作室的电脑",
  });
  await within(dialog).findByText(/^等待手机扫码确认 · [45]:\d\d 后失效$/);

  const pixel = { id: "pair-2", label: "Pixel", phoneDeviceId: "phone-2", lastSeenAt: null };
  service.answer("GET /api/remote/pairings", [pixel]);
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect(activity.get().at(-1)).toMatchObject({ kind: "approve", text: "已绑定手机 Pixel" });

  service.answer("GET /api/remote/p2p/authorized-phones", [{ endpointId: "peer", phoneDeviceId: "phone-2" }]);
  await standby.start();
  await press("解除绑定");
  service.answer("GET /api/remote/pairings", []).answer("GET /api/remote/p2p/authorized-phones", () => {
    throw new Error("no network");
  });
  bridge.answer("p2p_enforce_grant_freshness", () => false);
  await press("确认解除绑定");
  await screen.findByRole("heading", { name: "尚未绑定手机" });
  expect(service.requestsTo("DELETE /api/remote/pairings")[0]!.body).toEqual({ pairingId: "pair-2" });
  expect(bridge.callsOf("p2p_sync_grants").at(-1)).toEqual({ phones: [] });
});
