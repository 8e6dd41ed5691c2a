import { act, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import type { FakeCodex } from "../../test/fakeCodex";
import { fillSamples, user } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import { show } from "../../test/show";
import { queries } from "../queries";
import { chooseRelayService, setInjections, setRelayMode } from "../relays/choice";
import { noInjection } from "../relays/injection";
import { korvelService } from "../service/control";
import { MenuPrompt } from "../service/MenuPrompt";
import { serviceGate } from "../session/gate";
import { signIn } from "../signin/lifecycle";
import { relays } from "../views/customrelay/samples";
import { menuChanges } from "./menuChanges";
import { syncCatalog } from "./sync";

let codex: FakeCodex;

beforeEach(async () => {
  codex = fillSamples(bridge, service);
  signIn({ token: "t1", user });
  korvelService.reset();
  menuChanges.clear();
  await korvelService.start();
  bridge.calls.length = 0;
});

const writes = () =>
  bridge.calls.map(({ name }) => name).filter((name) => /^(apply|clear|set)_codex.*catalog/.test(name));

test("Codex's menu offers Korvel's models, and those of the chosen services once the proxy can reach them", async () => {
  await syncCatalog(serviceGate.capture());
  expect(codex.catalog).toEqual({ specs: [], menuModels: ["gpt-5.5", "gpt-5.5-mini"] });
  expect(writes()).toEqual(["apply_codex_model_catalog", "set_codex_catalog_routes"]);

  bridge.calls.length = 0;
  const modelReasoning = { kimi: { efforts: ["low"], defaultEffort: null } };
  setRelayMode("inject");
  setInjections({
    lab: {
      enabled: true,
      customModels: ["kimi"],
      modelReasoning: { ...modelReasoning, gone: modelReasoning.kimi },
    },
    grok: { ...noInjection, enabled: true },
    deleted: { ...noInjection, enabled: true },
  });
  expect(await syncCatalog(serviceGate.capture())).toBe(1);
  expect(writes()).toEqual(["set_codex_catalog_routes", "apply_codex_model_catalog"]);
  expect(codex.routes).toEqual(["lab"]);
  expect(codex.catalog!.specs).toEqual([
    {
      relayKey: "lab",
      relayLabel: "实验室",
      includeDefaultModels: true,
      defaultModels: ["gpt-5.5", "gpt-5.5-mini"],
      customModels: ["kimi"],
      modelReasoning,
    },
  ]);
});

test("a service that can't be used leaves the others in Codex's menu", async () => {
  bridge.answer("read_custom_relay_secret", ({ id }) => {
    const service = relays.find((each) => each.id === id)!;
    if (service.oauth) throw "账号授权已失效";
    return { ...service, apiKey: "sk-lab" };
  });
  setRelayMode("inject");
  setInjections({
    lab: { ...noInjection, enabled: true, customModels: ["kimi"] },
    mine: { ...noInjection, enabled: true },
  });
  await syncCatalog(serviceGate.capture());
  expect(codex.routes).toEqual(["lab"]);
});

test("Codex shows its own menu when there is nothing to offer", async () => {
  service.answer("GET /api/relay/models", { models: [] });
  queries.clear();
  await syncCatalog(serviceGate.capture());
  expect(writes()).toEqual(["clear_codex_model_catalog", "set_codex_catalog_routes"]);
  codex.windows = { mode: "perModel", global: null, perModel: { "gpt-5.5": 400_000 } };
  await syncCatalog(serviceGate.capture());
  expect(codex.catalog).toEqual({ specs: [], menuModels: [] });
});

test("a look whether something is due writes only when it is, and with the models that were last known", async () => {
  const look = () => syncCatalog(serviceGate.capture(), { onlyWhenDue: true });
  expect(await look()).toBeNull();
  await syncCatalog(serviceGate.capture());
  bridge.calls.length = 0;
  expect(await look()).toBeNull();
  expect(writes()).toEqual([]);

  queries.clear();
  service.answer("GET /api/relay/models", { models: [{ id: " gpt-6 " }, { id: "" }] });
  expect(await look()).toBe(0);
  queries.clear();
  service.answer("GET /api/relay/models", () => {
    throw "offline";
  });
  expect(await look()).toBeNull();
  expect(codex.catalog!.menuModels).toEqual(["gpt-6"]);
});

test("one runs after the other; what the switch has overtaken writes nothing", async () => {
  const permit = serviceGate.capture();
  const done = syncCatalog(permit);
  expect(syncCatalog(permit)).toBe(done);
  const next = syncCatalog(serviceGate.capture());
  await Promise.all([done, next]);
  expect(writes()).toEqual([
    ...["apply_codex_model_catalog", "set_codex_catalog_routes"],
    ...["apply_codex_model_catalog", "set_codex_catalog_routes"],
  ]);

  const overtaken = syncCatalog(serviceGate.capture());
  serviceGate.transition().finish();
  await expect(overtaken).rejects.toThrow("服务操作已取消");
  expect(writes()).toHaveLength(4);
});

test("a running ChatGPT application is restarted for new models, unless it has been already", async () => {
  const app = { path: "/Applications/ChatGPT.app", displayName: "ChatGPT", version: null, build: null };
  bridge.answer("detect_codex_app", () => ({
    supported: true,
    installed: true,
    storeAvailable: false,
    ...app,
  }));
  let appServers = [41, 42];
  bridge.answer("codex_app_model_runtime", () => ({ installed: true, appServers }));
  let reconnected = false;
  bridge.answer("restart_codex_app", () => ({ killed: true, reconnected, detail: "ChatGPT 没有重新启动" }));
  show(<MenuPrompt />);
  act(() => menuChanges.add(["gpt-6"], [41]));
  await screen.findByText("gpt-6");
  appServers = [42];
  act(() => void window.dispatchEvent(new Event("focus")));
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());

  act(() => menuChanges.add(["gpt-7"], [42]));
  await screen.findByText("gpt-7");
  await userEvent.click(screen.getByRole("button", { name: "重启 ChatGPT" }));
  await screen.findByText("ChatGPT 没有重新启动");
  reconnected = true;
  await userEvent.click(screen.getByRole("button", { name: "重启 ChatGPT" }));
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
});

test("a service of the user's own answers Codex in Korvel's place, but not while several do", async () => {
  const upstream = () => codex.proxy!.override;
  chooseRelayService({ id: relays[0]!.id, label: "实验室" });
  await korvelService.start();
  expect(upstream()).toMatchObject({
    baseUrl: "https://studio.example/v1",
    apiKey: "sk-lab",
    label: "实验室",
  });
  // Codex may send requests as soon as the proxy runs, so the proxy has to know the service from the start.
  expect(bridge.callsOf("start_codex_proxy").at(-1)!.options!.upstreamOverride).toEqual(upstream());
  setRelayMode("inject");
  setInjections({ lab: { ...noInjection, enabled: true } });
  await korvelService.start();
  expect(upstream()).toBeNull();
  expect(bridge.callsOf("start_codex_proxy").at(-1)!.options!.catalogRoutes).toMatchObject([
    { relayKey: "lab", upstream: { apiKey: "sk-lab" } },
  ]);
});
