import { beforeEach, expect, test, vi } from "vitest";
import { FakeZelvo } from "../../test/fakeZelvo";
import { fillSamples } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import { outage } from "../account/outage";
import { korvelService } from "../service/control";
import { refusedToken, session } from "../session/session";
import "../signin/lifecycle";
import { isGranted, keepGrants, removePhone, stopGrants } from "./grants";
import { activity } from "./log";
import { presence } from "./presence";
import { allowedProjects, allowFolder, allowScratch, arranged, disallow } from "./projects";
import { followService, standby } from "./standby";

let store: FakeZelvo;
const settings = () => bridge.files["settings.json"]!;

beforeEach(async () => {
  fillSamples(bridge, service);
  store = new FakeZelvo(bridge);
  bridge.files["settings.json"] = { "remoteControl.allowedCwds": ["/home/me/shop"] };
  service
    .answer("GET /api/remote/p2p/authorized-phones", [{ endpointId: "peer", label: "手机" }])
    .answer("POST /api/remote/p2p/desktop-addr", {});
  bridge
    .answer("zelvo_scratch_root", () => "/scratch")
    .answer("canonicalize_existing_dir", ({ path }) => path.replace(/\/$/, ""))
    .answer("list_codex_spawn_candidates", () => ({
      paths: ["/bin/codex"],
      officialAppInstalled: null,
      remedy: null,
    }))
    .answer("dev_tools_status", () => ({ codex: { installed: true, applied: true } }))
    .answer("p2p_start", () => ({ addr: { id: "me", direct: ["10.0.0.2:4000"] }, endpointId: "me" }))
    .answer("p2p_sync_grants", ({ phones }) => phones.length)
    .answer("p2p_stop", () => null)
    .answer("zelvo_claim_notifications", () => []);
  session.set({ phase: "signedIn", current: { token: "t1", user: { id: "u1", phone: "13800138000" } } });
  korvelService.update({ phase: "active" });
  await standby.stop();
});

test("phones may come while the service runs, and again after the application was killed", async () => {
  const stop = followService();
  await standby.start();
  expect(standby.state.get().status).toBe("running");
  expect(settings()["remoteControl.enabled.u1"]).toBe(true);
  expect(bridge.callsOf("set_prevent_sleep").at(-1)).toEqual({ system: true, display: false });
  expect(presence.get()).toMatchObject({
    zelvoRunning: true,
    capabilities: { projects: [{ name: "shop" }] },
  });

  korvelService.update({ phase: "stopping" });
  await vi.waitFor(() => expect(standby.state.get().status).toBe("stopped"));
  expect(bridge.calls.map(({ name }) => name)).toContain("p2p_stop");
  expect(bridge.callsOf("set_prevent_sleep").at(-1)).toEqual({ system: false, display: false });
  await expect(standby.start()).rejects.toThrow("需要先开启服务，这台电脑才能接收手机任务。");

  // If Korvel was killed while standby was on, this setting is still true, so standby starts again.
  settings()["remoteControl.enabled.u1"] = true;
  korvelService.update({ phase: "active" });
  await vi.waitFor(() => expect(standby.state.get().status).toBe("running"));
  await standby.stop();
  expect(settings()["remoteControl.enabled.u1"]).toBe(false);
  stop();
});

test("a start that fails leaves nothing running, and a stop overtakes a start", async () => {
  bridge.answer("p2p_start", () => {
    throw "无法启动直连";
  });
  await expect(standby.start()).rejects.toBe("无法启动直连");
  expect(standby.state.get()).toMatchObject({ status: "error", error: "无法启动直连" });
  expect(bridge.callsOf("p2p_stop")).toHaveLength(1);

  let answer = (_: { addr: { id: string }; endpointId: string }) => {};
  bridge.answer("p2p_start", () => new Promise((resolve) => (answer = resolve)));
  const starting = standby.start();
  await vi.waitFor(() => expect(bridge.callsOf("p2p_start")).toHaveLength(2));
  const stopping = standby.stop();
  answer({ addr: { id: "me" }, endpointId: "me" });
  await Promise.all([starting, stopping]);
  expect(standby.state.get().status).toBe("stopped");
  expect(bridge.callsOf("p2p_stop")).toHaveLength(2);
});

test("without Codex the reason is told, and nothing is started", async () => {
  bridge.answer("list_codex_spawn_candidates", () => ({
    paths: [],
    officialAppInstalled: false,
    remedy: "install_cli",
  }));
  await expect(standby.start()).rejects.toThrow("未检测到可用的任务程序");
  expect(standby.state.get()).toMatchObject({
    status: "stopped",
    readiness: { failureKind: "not_installed" },
  });
  expect(bridge.callsOf("p2p_start")).toEqual([]);
});

test("a phone that is sent away while its list is on the way stays out, and its messages end", async () => {
  const phones = [
    { endpointId: "peer", label: "手机", phoneDeviceId: "lost" },
    { endpointId: "peer-2", label: "平板", phoneDeviceId: "kept" },
  ];
  let answer = (_: typeof phones) => {};
  service.answer("GET /api/remote/p2p/authorized-phones", () => new Promise((resolve) => (answer = resolve)));
  const starting = standby.start();
  const asked = (times: number) =>
    vi.waitFor(() => expect(service.requestsTo("GET /api/remote/p2p/authorized-phones")).toHaveLength(times));
  await asked(1);
  await removePhone("lost");
  answer(phones);
  await asked(2);
  answer(phones.slice(1));
  await starting;
  const lists = bridge
    .callsOf("p2p_sync_grants")
    .map(({ phones }) => phones.map(({ endpointId }) => endpointId));
  expect(lists.flat()).not.toContain("peer");
  expect([isGranted("lost"), isGranted("kept")]).toEqual([false, true]);
  await standby.stop();
});

test("what a phone has asked for ends when it went while Korvel was closed, even if the new list has no ids", async () => {
  settings()["remoteControl.phones.u1"] = [{ endpointId: "gone", label: null, phoneDeviceId: "lost" }];
  const waiting = { operationId: "op-a", clientOperationId: "a", threadId: "t1", state: "queued" };
  store.operations.push({ ...waiting, deviceId: "lost" } as never);
  await standby.start();
  expect(store.state("a")).toBe("cancelled");
  await standby.stop();
});

test("what waits for a folder begins at once when the user opens it", async () => {
  service.answer("POST /api/zelvo/run-credentials", {}).answer("DELETE /api/zelvo/run-credentials", {});
  const fail = () => {
    throw "no Codex here";
  };
  bridge.answer("zelvo_start_runner", fail).answer("zelvo_notification_target", fail);
  await standby.start();
  const waiting = { operationId: "op-a", clientOperationId: "a", threadId: "t1", state: "queued" };
  store.operations.push({ ...waiting, deviceId: "peer", projectId: "zelvo.scratch" } as never);
  await allowScratch("u1", true);
  await vi.waitFor(() => expect(store.state("a")).not.toBe("queued"));
  await standby.stop();
});

test("the phones of a user who has left don't come in with the next one's", async () => {
  const answers: ((phones: object[]) => void)[] = [];
  service.answer(
    "GET /api/remote/p2p/authorized-phones",
    () => new Promise((resolve) => answers.push(resolve)),
  );
  void keepGrants("u1");
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  const kept = keepGrants("u2");
  answers[0]!([{ endpointId: "of u1" }]);
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[1]!([{ endpointId: "of u2" }]);
  await kept;
  stopGrants();
  expect(bridge.callsOf("p2p_sync_grants")).toEqual([{ phones: [{ endpointId: "of u2", label: null }] }]);
});

test("a session that the service has ended lets no phone in any more", async () => {
  for (const name of [
    "workbuddy_session",
    "stop_codex_proxy_cmd",
    "clear_hub_codex_tools",
    "clear_relay_config",
  ] as const)
    bridge.answer(name, () => null);
  await standby.start();
  refusedToken.set("t1");
  await vi.waitFor(() => expect(session.get().phase).toBe("expired"));
  await vi.waitFor(() => expect(standby.state.get().status).toBe("stopped"));
});

test("a Codex that others on this computer could use is not started", async () => {
  bridge.answer("zelvo_check_runner", () => {
    throw "这台电脑上的 Codex 版本过旧";
  });
  await expect(standby.start()).rejects.toThrow("版本过旧");
  expect(standby.state.get().readiness).toMatchObject({ failureKind: "not_working" });
});

test("an expired list of phones lets nobody in, and says so", async () => {
  service.answer("GET /api/remote/p2p/authorized-phones", () => {
    throw new Error("no network");
  });
  bridge.answer("p2p_enforce_grant_freshness", () => true);
  await standby.start();
  expect(activity.get().map(({ text }) => text)).toContain(
    "授权名单已超过有效期且无法更新，当前拒绝所有手机连接。请检查网络后重试。",
  );
  service.answer("GET /api/remote/p2p/authorized-phones", []);
  outage.set(true);
  outage.set(false);
  await vi.waitFor(() => expect(bridge.callsOf("p2p_sync_grants").at(-1)).toEqual({ phones: [] }));
  await standby.stop();
});

test("after a reload the last list of phones counts until the account tells it again, and only for its user", async () => {
  const phoneList = (device: string) => [{ endpointId: device, label: "手机", phoneDeviceId: device }];
  service.answer("GET /api/remote/p2p/authorized-phones", phoneList("mine"));
  await standby.start();
  await standby.stop();
  service.answer("GET /api/remote/p2p/authorized-phones", () => {
    throw new Error("500");
  });
  bridge.answer("p2p_enforce_grant_freshness", () => false);
  vi.useFakeTimers({ shouldAdvanceTime: true });
  await standby.start();
  expect([isGranted("mine"), isGranted("other")]).toEqual([true, false]);
  service.answer("GET /api/remote/p2p/authorized-phones", phoneList("newer"));
  await vi.advanceTimersByTimeAsync(30_000);
  await vi.waitFor(() => expect([isGranted("mine"), isGranted("newer")]).toEqual([false, true]));
  await standby.stop();

  service.answer("GET /api/remote/p2p/authorized-phones", () => {
    throw new Error("500");
  });
  const signIn = (id: string) =>
    session.set({ phase: "signedIn", current: { token: id, user: { id, phone: "13800138001" } } });
  signIn("u2");
  await standby.start();
  expect(isGranted("newer")).toBe(false);
  await standby.stop();

  // The user removes a phone while standby is off.
  signIn("u1");
  await removePhone("newer");
  await standby.start();
  expect(isGranted("newer")).toBe(false);
  await standby.stop();
  vi.useRealTimers();
});

test("each folder is allowed once, and the threads without one stand last", async () => {
  allowedProjects.set([]);
  await allowScratch("u1", true);
  await allowFolder("u1", "/home/me/site/");
  await allowFolder("u1", "/home/me/site");
  const [site, scratch] = await allowFolder("u1", "/scratch");
  expect([site!.name, scratch!.name]).toEqual(["site", "其他会话"]);
  expect(settings()["remoteControl.allowedCwds.u1"]).toEqual(["/home/me/site", "/scratch"]);
  expect(await disallow("u1", site!.id)).toEqual([scratch]);
});

test("a project keeps its id where it has a good one", () => {
  const stored = [{ id: "a b", path: "/x" }, { id: "own", name: "店", path: "/y" }, { path: "/x" }, "?"];
  // "od7kk2" is the FNV-1a hash of "/x".
  expect(arranged(stored, "/scratch")).toEqual([
    { id: "p_od7kk2", name: "x", path: "/x" },
    { id: "own", name: "店", path: "/y" },
  ]);
});
