import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { App } from "../../test/app";
import type { FakeCodex } from "../../test/fakeCodex";
import { fillSamples } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import { request } from "../account/client";
import { outage } from "../account/outage";
import { place } from "../navigation";
import { restoreSession } from "../signin/lifecycle";
import { setupPassed } from "./setup/Setup";

let codex: FakeCodex;
let mode: "direct" | "system" | "damaged";

beforeEach(() => {
  codex = fillSamples(bridge, service);
  place.set({ view: "overview", target: null, visit: 0 });
  outage.set(false);
  // The service can only be reached through the system's proxy, which is switched off at first.
  mode = "direct";
  const answer = service.handle;
  bridge
    .answer("desktop_route_fetch", (outgoing) => {
      if (mode === "system") return answer(outgoing);
      throw mode === "damaged" ? "无法读取网络连接设置" : JSON.stringify({ cause: "connect", route: null });
    })
    .answer("network_proxy_preference", () => {
      if (mode === "damaged") throw "无法读取网络连接设置";
      return { mode };
    })
    .answer("set_network_proxy_mode", (next) => ({ mode: (mode = next.mode) }));
});

test("whoever gets an answer ends the outage for all", async () => {
  await restoreSession();
  render(<App />);
  await screen.findByText(/^暂时连不上 Korvel 服务/);
  await screen.findByRole("heading", { name: "服务未能开启" });

  mode = "system";
  await request("GET", "/api/status");
  await screen.findByRole("heading", { name: "服务已开启" });
  expect(codex.requestsGoTo).toBe("korvel");
  await screen.findByText("新的备用线路已上线");
  expect(screen.queryByText(/^暂时连不上 Korvel 服务/)).toBeNull();
});

test("the service can be switched off even if the network comes back while the user is being asked", async () => {
  Object.assign(codex, { owner: "desktop", baseUrl: "http://127.0.0.1:43127/v1" });
  await restoreSession();
  render(<App />);
  await screen.findByText(/^恢复后，Codex 会自动继续工作。/);
  await userEvent.click(screen.getByRole("switch", { name: /^Korvel 服务/ }));
  mode = "system";
  await request("GET", "/api/status");
  await userEvent.click(await screen.findByRole("button", { name: "关闭服务" }));
  await screen.findByRole("heading", { name: "服务已关闭" });
  expect(codex.requestsGoTo).toBe("elsewhere");
});

test.each([
  ["direct", /^暂时连不上 Korvel 服务，因此无法登录/],
  ["damaged", /^读不到连接方式的设置/],
] as const)("nobody has to sign in to choose the way out: %s", async (before, text) => {
  mode = before;
  setupPassed.set(true);
  bridge.files["session.json"] = {};
  await restoreSession();
  render(<App />);
  await expect(request("GET", "/api/health", { as: "nobody" })).rejects.toThrow();
  await screen.findByText(text);
  await userEvent.type(screen.getByLabelText("手机号"), "13800138000");
  await screen.findByText(/^暂时无法确认该手机号的注册要求/);
  await userEvent.click(screen.getByRole("button", { name: "使用系统代理" }));
  await waitFor(() => expect(screen.queryByText(text)).toBeNull());
  expect(await request("GET", "/api/health", { as: "nobody" })).toEqual({ ok: true });
  const send = screen.getByRole<HTMLButtonElement>("button", { name: "获取验证码" });
  await waitFor(() => expect(send.disabled).toBe(false));
});
