import { beforeEach, expect, test, vi } from "vitest";
import type { FakeCodex } from "../../test/fakeCodex";
import { refusal } from "../../test/fakeService";
import { fillSamples, user } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import { codexRestart } from "../codex/restart";
import { chooseRelayService, setInjections, setRelayMode } from "../relays/choice";
import { noInjection } from "../relays/injection";
import { session, workspaceId } from "../session/session";
import { signIn } from "../signin/lifecycle";
import { relays } from "../views/customrelay/samples";
import { korvelService, storedEnabled } from "./control";
import { summaryOf } from "./summary";
import { switchOn } from "./switching";
import { leaveTeam } from "./workspace";

let codex: FakeCodex;

beforeEach(() => {
  codex = fillSamples(bridge, service);
  signIn({ token: "t1", user });
  korvelService.reset();
  codexRestart.needed.set(null);
});

const state = () => korvelService.state.get();

test("the first start leads Codex through the proxy; stopping gives it its own setup back", async () => {
  await korvelService.startAtFirst();
  expect([state().phase, codex.requestsGoTo]).toEqual(["active", "korvel"]);
  expect(codex.proxy!.upstream).toMatchObject({ baseUrl: "http://127.0.0.1:8787/v1", apiKey: "qoz-key" });
  expect(bridge.callsOf("apply_relay_config")[0]!.config).toMatchObject({
    baseUrl: "http://127.0.0.1:43127/v1",
    apiKey: "local-token",
    via: "proxy",
  });

  expect(await korvelService.stop()).toBe("done");
  expect([state().phase, codex.requestsGoTo]).toEqual(["stopped", "elsewhere"]);
  expect(bridge.callsOf("clear_relay_config")).toEqual([{ providerId: "custom" }]);
});

test.each([
  ["43127", "elsewhere"],
  ["50001", "nowhere"],
])(
  "ended in the middle of switching off, the next start goes on with it; last port %s",
  async (port, requestsGoTo) => {
    localStorage.setItem("korvel.serviceEnabled", "0");
    localStorage.setItem("korvel.codexProxy.port", port);
    Object.assign(codex, { owner: "desktop", baseUrl: "http://127.0.0.1:43127/v1" });
    korvelService.reset();
    await korvelService.startAtFirst();
    expect([state().phase, codex.requestsGoTo]).toEqual(["stopped", requestsGoTo]);
  },
);

const goOffline = () =>
  bridge.answer("desktop_route_fetch", () => {
    throw JSON.stringify({ cause: "timeout", route: null });
  });

test("without a network, Codex waits where its configuration leads to Korvel already", async () => {
  localStorage.setItem("korvel.serviceEnabled", "0");
  korvelService.reset();
  Object.assign(codex, { owner: "desktop", baseUrl: "http://127.0.0.1:43127/v1" });
  goOffline();
  expect(await switchOn()).toBe("failed");
  expect(summaryOf(state()).note).toContain("恢复后，Codex 会自动继续工作。");
  expect(bridge.callsOf("clear_relay_config")).toEqual([]);
  // The switch stays on, so the service starts by itself as soon as there is a network.
  expect([state().enabled, storedEnabled()]).toEqual([true, true]);

  // The user takes Korvel out of Codex's configuration. Then Korvel's API key has to go, too.
  codex.owner = null;
  await korvelService.lookAtOwnership();
  expect(bridge.callsOf("clear_relay_config")).toHaveLength(1);
  expect([state().phase, state().enabled, storedEnabled()]).toEqual(["stopped", false, false]);

  // The same if the user does that during a start that then fails.
  codex.appliedVia = "proxy";
  await korvelService.start();
  expect(bridge.callsOf("clear_relay_config")).toHaveLength(2);
});

/** Makes Korvel's server answer with this error when the page asks for the service's address and key. */
const answerWithError = (status: number) =>
  bridge.answer("desktop_route_fetch", (request) =>
    request.url.includes("/api/relay/config")
      ? { status, headers: {}, body: "<h1>Error</h1>" }
      : service.handle(request),
  );

test.each([
  [502, "服务暂时不可用，请稍后再试"],
  [429, "出了点问题,请稍后再试"],
])("error %d during the start passes: Codex waits, and Korvel tries again", async (status, text) => {
  Object.assign(codex, { owner: "desktop", baseUrl: "http://127.0.0.1:43127/v1" });
  answerWithError(status);
  await korvelService.startAtFirst();
  expect(summaryOf(state())).toMatchObject({
    text: `配置失败:${text}`,
    note: expect.stringContaining("恢复后，Codex 会自动继续工作。"),
  });
  expect(bridge.callsOf("clear_relay_config")).toEqual([]);

  bridge.answer("desktop_route_fetch", service.handle);
  await korvelService.repeatFailedStart();
  expect([state().phase, codex.requestsGoTo]).toEqual(["active", "korvel"]);
});

test.each([
  ["without a network", goOffline],
  ["if Korvel's server refuses", () => answerWithError(402)],
])("%s, the user's own model service answers Codex; Korvel's is added later", async (_, fail) => {
  await korvelService.start();
  expect(JSON.stringify(localStorage)).not.toContain("qoz-key");
  // Korvel is started again.
  codex.proxy = null;
  korvelService.reset();
  chooseRelayService({ id: relays[0]!.id, label: "实验室" });
  fail();
  await korvelService.startAtFirst();
  expect([state().phase, codex.requestsGoTo]).toEqual(["active", "korvel"]);
  const { proxy } = codex;
  expect(codex.proxy).toMatchObject({ upstream: null, override: { label: "实验室" } });

  // Looking again and again changes nothing until Korvel's server answers.
  bridge.calls.length = 0;
  await korvelService.lookAtHealth();
  expect(bridge.callsOf("apply_relay_config")).toEqual([]);
  bridge.answer("desktop_route_fetch", service.handle);
  await korvelService.lookAtHealth();
  expect(codex.proxy).toBe(proxy);
  expect(codex.proxy).toMatchObject({ upstream: { apiKey: "qoz-key" }, override: { label: "实验室" } });
});

test("without a network at the start, Codex doesn't wait for Korvel's service if that refuses later", async () => {
  setRelayMode("inject");
  setInjections({ lab: { ...noInjection, enabled: true } });
  await korvelService.start();
  codex.proxy = null;
  korvelService.reset();
  goOffline();
  await korvelService.startAtFirst();
  expect(state().phase).toBe("active");

  bridge.answer("desktop_route_fetch", service.handle);
  service.answer("GET /api/relay/config", refusal(402, "no_plan", "订阅已结束"));
  await korvelService.lookAtHealth();
  expect([state().failure?.text, codex.requestsGoTo]).toEqual(["订阅已结束", "elsewhere"]);
});

/**
 * Reasons why the service can't be switched on. The page shows the reason, and Codex uses its own account.
 */
test.each<[string, () => void, string]>([
  [
    "the service can't be reached at the first start",
    () => {
      Object.assign(codex, { owner: null, baseUrl: null });
      goOffline();
    },
    "未连接中转站",
  ],
  [
    "the service refuses",
    () => service.answer("GET /api/relay/config", refusal(402, "no_plan", "请先订阅套餐")),
    "请先订阅套餐",
  ],
  [
    "the proxy doesn't come up",
    () => failing("start_codex_proxy", "绑定本地端口失败: x"),
    "绑定本地端口失败: x",
  ],
  [
    "the proxy has no port",
    () => {
      const status = { running: false, port: null, localToken: null, generation: null };
      const counts = { upstreamConfigured: false, requestsTotal: 0, requestsActive: 0, maxConcurrency: null };
      bridge.answer("start_codex_proxy", () => ({ ...status, ...counts }));
    },
    "本地高速通道启动失败,请重试",
  ],
  [
    "Codex's file can't be written",
    () => failing("apply_relay_config", "配置正被其他程序修改"),
    "配置正被其他程序修改",
  ],
  [
    "the running proxy refuses the upstream",
    () => {
      codex.proxy = { port: 43127, generation: "g", upstream: null, override: null };
      failing("set_codex_proxy_upstream_override", "本地代理未在运行");
    },
    "本地代理未在运行",
  ],
])("%s", async (_, breakIt, text) => {
  codex.owner = "desktop";
  codex.baseUrl = "http://127.0.0.1:43127/v1";
  breakIt();
  const before = Date.now();
  expect(await korvelService.start()).toBe("failed");
  expect(Date.now() - before).toBeGreaterThan(550);
  expect(state()).toMatchObject({ phase: "error", failure: { text }, restoreFailure: null });
  expect(summaryOf(state()).note).toContain("Codex 暂时使用它自己的账号和设置。");
  expect(codex.requestsGoTo).toBe("elsewhere");
});

function failing(
  command:
    "start_codex_proxy" | "apply_relay_config" | "set_codex_proxy_upstream_override" | "clear_relay_config",
  text: string,
) {
  bridge.answer(command, () => {
    throw text;
  });
}

test("Codex loses a team's tools also when its user leaves the team during a start that fails", async () => {
  workspaceId.set("team-1");
  bridge.answer("start_codex_proxy", () => {
    void leaveTeam();
    throw "绑定本地端口失败: x";
  });
  expect(await korvelService.start()).toBe("failed");
  expect(bridge.callsOf("clear_hub_codex_tools")).toHaveLength(1);
});

test("Codex has a team's tools only while its user works in the team", async () => {
  workspaceId.set("team-1");
  expect(await korvelService.start()).toBe("done");
  await vi.waitFor(() => expect(bridge.callsOf("sync_hub_codex_tools")).toHaveLength(1));
  await leaveTeam();
  expect(bridge.callsOf("clear_hub_codex_tools")).toHaveLength(1);
});

test("a failed start leaves alone what another program has written, and puts the switch back", async () => {
  localStorage.setItem("korvel.serviceEnabled", "0");
  korvelService.reset();
  codex.owner = "cli";
  failing("apply_relay_config", "配置正被其他程序修改");
  expect(await switchOn()).toBe("failed");
  expect(bridge.callsOf("clear_relay_config")).toEqual([]);
  expect([state().enabled, storedEnabled(), codex.owner]).toEqual([false, false, "cli"]);
});

test("the card says so when Codex's setup could not be restored", async () => {
  await korvelService.start();
  failing("clear_relay_config", "配置正被其他程序修改");
  expect(await korvelService.stop()).toBe("done");
  expect(summaryOf(state())).toMatchObject({ look: "failed", title: "Codex 的配置没有还原", action: "重试" });
});

test("a running service says so when Codex's file can't be read any more", async () => {
  await korvelService.start();
  Object.assign(codex, { owner: null, readable: false });
  await korvelService.lookAtOwnership();
  expect(summaryOf(state())).toMatchObject({ look: "failed", title: "Codex 的配置文件无法读取" });
  Object.assign(codex, { owner: "desktop", readable: true });
  await korvelService.lookAtOwnership();
  expect(summaryOf(state()).look).toBe("on");
});

test("a session that ends in the middle ends the start without a word", async () => {
  service.answer("GET /api/relay/config", refusal(401, "unauthorized", "请重新登录"));
  expect(await korvelService.start()).toBe("cancelled");
  expect([session.get().phase, state().phase, state().failure]).toEqual(["expired", "starting", null]);
  // Allow ten seconds: before restoring Codex's configuration, Korvel loads the code that disconnects phones.
  await vi.waitFor(() => expect(bridge.callsOf("clear_relay_config")).toHaveLength(1), 10_000);
  expect(codex.requestsGoTo).toBe("elsewhere");
});

test("another port than before makes the ChatGPT application start anew", async () => {
  bridge.answer("codex_app_running", () => true);
  localStorage.setItem("korvel.codexProxy.port", "70000");
  await korvelService.start();
  expect(bridge.callsOf("start_codex_proxy")[0]!.options!.preferredPort).toBeNull();
  expect(codexRestart.dialog.get()).toBeNull();
  await korvelService.stop();

  codex.freePort = 50_001;
  await korvelService.start();
  await vi.waitFor(() => expect(codexRestart.dialog.get()).toBe("port"));
  expect([codex.requestsGoTo, localStorage.getItem("korvel.codexProxy.port")]).toEqual(["korvel", "50001"]);
});

/** What other programs may do to Codex's configuration while the service runs. */
test.each<[string, () => void, phase: string, storedAfter: boolean, clears?: "clears"]>([
  ["the configuration was changed", () => (codex.drift = ["bearerTokenMismatch"]), "stopped", false],
  ["another Korvel's proxy took over", () => (codex.baseUrl = "http://127.0.0.1:9/v1"), "stopped", false],
  ["another tool's provider is in use", () => (codex.owner = "cli"), "stopped", true],
  // Korvel's API key must not stay in Codex's files: Codex would send it to OpenAI.
  ["nobody's provider is in use", () => (codex.owner = null), "stopped", false, "clears"],
  ["the file is half written", () => ((codex.owner = null), (codex.readable = false)), "active", true],
])("%s", async (_, change, phase, stored, clears) => {
  await korvelService.start();
  change();
  vi.useFakeTimers();
  const look = korvelService.lookAtOwnership();
  await vi.advanceTimersByTimeAsync(2_000);
  await look;
  vi.useRealTimers();
  expect([state().phase, codex.proxy !== null, storedEnabled()]).toEqual([phase, phase === "active", stored]);
  expect(bridge.callsOf("clear_relay_config")).toHaveLength(clears ? 1 : 0);
});

test.each([{ owner: "cli" }, { owner: null, unmarkedProvider: "ccswitch" }])(
  "the card names a takeover: %j",
  async (by) => {
    await korvelService.start();
    Object.assign(codex, { ...by, drift: ["modelProviderMismatch"] });
    for (let look = 0; look < 2; ++look) await korvelService.lookAtOwnership();
    expect(summaryOf(state())).toMatchObject({ title: "Codex 正由其他工具管理", action: "改用 Korvel" });
  },
);

test("a change that is gone after two seconds changes nothing", async () => {
  await korvelService.start();
  codex.drift = ["baseUrlMismatch"];
  vi.useFakeTimers();
  const look = korvelService.lookAtOwnership();
  await vi.advanceTimersByTimeAsync(1_900);
  codex.drift = [];
  await vi.advanceTimersByTimeAsync(100);
  await look;
  vi.useRealTimers();
  expect([state().phase, codex.requestsGoTo]).toEqual(["active", "korvel"]);
});

test("a proxy that died is started again", async () => {
  await korvelService.start();
  await korvelService.lookAtHealth();
  expect(bridge.callsOf("start_codex_proxy")).toHaveLength(1);
  codex.proxy = null;
  await korvelService.lookAtHealth();
  expect([state().phase, codex.requestsGoTo]).toEqual(["active", "korvel"]);
});
