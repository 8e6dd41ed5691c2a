import { act, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { FakeCodex } from "../../test/fakeCodex";
import { refusal } from "../../test/fakeService";
import { bridge, service } from "../../test/setup";
import { show } from "../../test/show";
import { request } from "../account/client";
import { serviceGate } from "../session/gate";
import { appDialog, place } from "../navigation";
import { risks } from "../service/gateNotices";
import { session, workspaceId } from "../session/session";
import { ask, tell } from "../ui/questions";
import { restoreSession, signIn, signOut } from "./lifecycle";

const current = { token: "t1", user: { id: "u1", phone: "13800138000" } };

beforeEach(() => {
  bridge.answer("workbuddy_session", () => null);
  bridge.answer("stop_codex_proxy_cmd", () => null);
  bridge.answer("set_tray_active", () => null);
  bridge.answer("clear_relay_config", () => null);
  bridge.answer("clear_hub_codex_tools", () => null);
});

test("a session from the page's own storage moves into the settings store", async () => {
  localStorage.setItem("korvel.session", JSON.stringify(current));
  await restoreSession();
  expect(session.get()).toEqual({ phase: "signedIn", current });
  expect(bridge.files["session.json"]).toEqual({ session: current });
  expect(localStorage.getItem("korvel.session")).toBeNull();
  expect(bridge.callsOf("workbuddy_session")).toEqual([{ ownerUserId: "u1", sessionToken: "t1" }]);
});

test("a session that makes no sense counts as none, and Codex needs none either", async () => {
  const codex = new FakeCodex(bridge);
  Object.assign(codex, { owner: "desktop", baseUrl: "http://127.0.0.1:43127/v1" });
  localStorage.setItem("korvel.codexProxy.port", "43127");
  bridge.files["session.json"] = { session: { token: "" } };
  await restoreSession();
  expect([session.get().phase, codex.requestsGoTo]).toEqual(["signedOut", "elsewhere"]);
});

test("why WorkBuddy can't answer is told, after what is being asked", async () => {
  bridge.answer("workbuddy_session", () => {
    throw "端口被占用";
  });
  show(null);
  act(() => void ask({ title: "关闭 Korvel 服务", yes: "关闭服务" }));
  signIn(current);
  await userEvent.click(await screen.findByRole("button", { name: "关闭服务" }));
  await screen.findByRole("dialog", { name: "WorkBuddy 现在无法使用你的模型", description: "端口被占用" });

  service.answer("POST /api/relay/revoke", {});
  // This message has to wait until the open dialog is closed. Signing out discards both.
  act(() => void tell({ title: "下一条" }));
  await act(signOut);
  expect(screen.queryByRole("dialog")).toBeNull();
});

test("signing out does every step, whichever fails", async () => {
  workspaceId.set("team-1");
  place.set({ view: "settings", target: null, visit: 0 });
  signIn(current);
  expect([workspaceId.get(), place.get().view]).toEqual(["personal", "overview"]);
  service.answer("POST /api/relay/revoke", refusal(500));
  bridge.answer("stop_codex_proxy_cmd", () => {
    throw "停止代理任务失败: x";
  });
  await signOut();
  expect(service.requests[0]!.headers["authorization"]).toBe("Bearer t1");
  expect(bridge.calls.map((call) => call.name).filter((name) => !/route/.test(name))).toEqual([
    "workbuddy_session",
    "workbuddy_session",
    "stop_codex_proxy_cmd",
    "set_tray_active",
    "clear_hub_codex_tools",
    "clear_relay_config",
  ]);
  expect(service.reports).toContainEqual(expect.objectContaining({ path: "signOut.stopProxy" }));
  expect([session.get().phase, bridge.files["session.json"]]).toEqual(["signedOut", {}]);
});

test("what concerned one user alone is not shown to the next", async () => {
  service.answer("POST /api/relay/revoke", {});
  signIn(current);
  risks.set([{ code: "account_disabled", title: "账号已被停用", body: "", requestId: null }]);
  appDialog.set("redeem");
  const answer = ask({ title: "关闭 Korvel 服务", yes: "关闭服务" });
  await signOut();
  signIn({ token: "t2", user: { id: "u2", phone: "13900139000" } });
  expect([risks.get(), appDialog.get(), await answer]).toEqual([[], null, false]);
});

test("a session that the service ended closes the gate and stops the proxy", async () => {
  signIn(current);
  bridge.answer("workbuddy_session", () => new Promise<null>((resolve) => setTimeout(resolve, 20, null)));
  const permit = serviceGate.capture();
  service.answer("GET /api/announcements", refusal(401, "unauthorized", "请重新登录"));
  await expect(request("GET", "/api/announcements")).rejects.toThrow();
  expect([session.get(), permit.isValid()]).toEqual([{ phase: "expired", current: null }, false]);

  // If the user signs in again at once, the clean-up after the old session must still come first. Otherwise,
  // it would undo what the new session has set up for Codex.
  signIn({ ...current, token: "t2" });
  await serviceGate.capture().write(async () => expect(bridge.callsOf("clear_relay_config")).toHaveLength(1));
  expect(bridge.callsOf("clear_relay_config")).toHaveLength(1);
});
