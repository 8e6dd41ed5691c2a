import { fireEvent, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import type { FakeCodex } from "../../../test/fakeCodex";
import { refusal } from "../../../test/fakeService";
import { fillSamples, user } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { chosenRelayService, relayMode, setRelayMode } from "../../relays/choice";
import { korvelService } from "../../service/control";
import { signIn } from "../../signin/lifecycle";
import { FakeRelays, quota, relays } from "./samples";
import CustomRelay from "./View";

let codex: FakeCodex;
let fakeRelays: FakeRelays;

beforeEach(async () => {
  codex = fillSamples(bridge, service);
  fakeRelays = new FakeRelays(bridge);
  signIn({ token: "t1", user });
  korvelService.reset();
  await korvelService.start();
  show(<CustomRelay />);
  await screen.findByText("实验室");
});

const click = async (name: string | RegExp) => userEvent.click(await screen.findByRole("button", { name }));
const upstream = () => codex.proxy!.override;
/**
 * Returns the name of Korvel's provider in Codex's configuration. With the name "OpenAI", Codex asks the
 * model service to compact long threads, which only Korvel's service can do.
 */
const providerName = () => bridge.callsOf("apply_relay_config").at(-1)!.config.providerName;

test("a service is used after the user has agreed to its address, once for each address", async () => {
  await click("使用“实验室”");
  await screen.findByText(/直接发往 studio\.example/);
  await click("使用");
  await screen.findByText("Codex 现在使用“实验室”");
  expect(upstream()).toMatchObject({ baseUrl: "https://studio.example/v1", apiKey: "sk-lab" });
  expect(providerName()).toBe("自定义 OpenAI API");
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "删除“实验室”" }).disabled).toBe(true);

  await click("使用“Korvel”");
  await screen.findByText("Codex 现在使用 Korvel");
  expect([upstream(), providerName()]).toEqual([null, "OpenAI"]);
  fakeRelays.services[0]!.baseUrl = "https://other.example/v1";
  await click("编辑“实验室”");
  await userEvent.type(screen.getByLabelText("API 地址"), "/x");
  await click("保存");
  await click("使用“实验室”");
  await screen.findByText(/直接发往 studio\.example/);
});

test("a service that can't be used leaves Codex where it was", async () => {
  bridge.answer("read_custom_relay_secret", () => {
    throw "无法启动账号连接服务，请稍后重试。";
  });
  await click("使用“我的账号”");
  await click("使用");
  expect((await screen.findByRole("alert")).textContent).toContain("无法启动账号连接服务");
  expect([chosenRelayService(), upstream(), codex.requestsGoTo]).toEqual([null, null, "korvel"]);
});

test("a service of the user's own takes over while Korvel's service doesn't answer", async () => {
  // Korvel's service may take long to fail. Codex's requests mustn't go there any more in the meantime.
  const whileAsking: unknown[] = [];
  service.answer("GET /api/relay/config", () => {
    whileAsking.push(upstream()?.label);
    return refusal(502, "bad_gateway", "x");
  });
  await click("使用“实验室”");
  await click("使用");
  await screen.findByText("Codex 现在使用“实验室”");
  expect(whileAsking).toEqual(["实验室"]);
  expect(upstream()).toMatchObject({ label: "实验室" });
});

test("while the service is off, a choice waits for its start", async () => {
  await korvelService.stop();
  await click("使用“实验室”");
  await click("使用");
  await screen.findByText("已选用“实验室”，开启服务后生效");
  await korvelService.start();
  expect(upstream()).toMatchObject({ label: "实验室" });
});

test("a choice made in the middle of a start is taken up at once", async () => {
  await korvelService.stop();
  let finish = () => {};
  const slow = new Promise<void>((resolve) => (finish = resolve));
  bridge.answer("desktop_route_fetch", async (request) => {
    if (request.url.includes("/api/relay/")) await slow;
    return service.handle(request);
  });
  const started = korvelService.start();
  await click("使用“实验室”");
  await click("使用");
  await screen.findByText("正在切换到“实验室”…");
  await waitFor(() => expect(upstream()).toMatchObject({ label: "实验室" }));
  finish();
  await started;
  await screen.findByText("Codex 现在使用“实验室”");
});

test("a service is added, and a changed one in use takes effect at once", async () => {
  await click("添加服务");
  await userEvent.type(screen.getByLabelText("名称"), "太长的名称不可以用");
  await userEvent.type(screen.getByLabelText("API 地址"), "https://new.example/v1");
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "保存" }).disabled).toBe(true);
  await userEvent.clear(screen.getByLabelText("名称"));
  await userEvent.type(screen.getByLabelText("名称"), "新服务");
  await userEvent.type(screen.getByLabelText("API 密钥"), "sk-new{Enter}");
  await screen.findByText("新服务");

  await click("使用“实验室”");
  await click("使用");
  await screen.findByText("Codex 现在使用“实验室”");
  await click("编辑“实验室”");
  await waitFor(() => expect(screen.getByLabelText<HTMLInputElement>("API 密钥").value).toBe("sk-lab"));
  await userEvent.type(screen.getByLabelText("名称"), "二");
  await click("取消");
  await click("继续编辑");
  await click("保存");
  await screen.findByText("更改已生效");
  expect(upstream()).toMatchObject({ label: "实验室二" });
  expect(bridge.callsOf("save_custom_relay_config").map(({ config }) => config.apiKey)).toEqual([
    "sk-new",
    null,
  ]);
});

test("models of several services come into Codex's menu", async () => {
  // This service has none of the models that are in the menu so far.
  const offered = { statusCode: null, ok: true, defaultModel: "gpt-5.5", message: null };
  bridge.answer("list_custom_relay_models", () => ({ ...offered, models: ["kimi-k2.5"] }));
  await click("使用“实验室”");
  await click("使用");
  await screen.findByText(/^Codex 现在使用“实验室”，但它的模型列表里没有.*“混合使用”/);

  const overview = { account: { balance: { amountFen: 0 } }, subscription: null, usage: null };
  service.answer("GET /api/account/overview", overview);
  await userEvent.click(screen.getByRole("radio", { name: "混合使用" }));
  await screen.findByText("这种方式需要有效的 Korvel 套餐或余额");
  service.answer("GET /api/account/overview", { ...overview, account: { balance: { amountFen: 1 } } });
  await userEvent.click(screen.getByRole("radio", { name: "混合使用" }));
  await screen.findByText("请选择要加入菜单的模型，然后应用更改");
  expect(screen.queryByText(/但它的模型列表里没有/)).toBeNull();
  await click("应用更改");
  await screen.findByText("请先为至少一个供应商选择模型");

  await click("选择“实验室”的模型");
  await userEvent.type(await screen.findByLabelText("添加模型"), "my-model{Enter}");
  await click("kimi-k2.5");
  await click("保存");
  await click("应用更改");
  await screen.findByText("Codex 的模型菜单已更新，加入了 2 个模型");
  await screen.findByText("已加入 2 个模型");
  expect(screen.queryByRole("button", { name: "应用更改" })).toBeNull();
  expect(codex.catalog!.specs).toMatchObject([{ relayKey: "lab", customModels: ["my-model", "kimi-k2.5"] }]);
  expect(providerName()).toBe("自定义 OpenAI API");

  await click("选择“实验室”的模型");
  await click("移除 my-model");
  await click("移除 kimi-k2.5");
  await click("保存");
  await click("应用更改");
  await waitFor(() => expect(codex.catalog!.specs).toEqual([]));

  await click("选择“实验室”的模型");
  await click("kimi-k2.5");
  await click("保存");
  await click("应用更改");
  await waitFor(() => expect(codex.catalog!.specs).toHaveLength(1));
  await click("删除“实验室”");
  await click("删除");
  await waitFor(() => expect(codex.catalog!.specs).toEqual([]));
  await userEvent.click(screen.getByRole("radio", { name: "只用一个" }));
  await screen.findByText("Codex 现在只使用一个供应商");
  expect([relayMode(), codex.routes, providerName()]).toEqual(["exclusive", [], "OpenAI"]);
});

test("a deleted service is gone also when Codex's menu can't follow at once", async () => {
  setRelayMode("inject");
  bridge.answer("set_codex_catalog_routes", () => {
    throw "本地代理未在运行";
  });
  await click("删除“实验室”");
  await click("删除");
  await screen.findByText("服务已删除，但 Codex 的模型菜单还没有更新：本地代理未在运行");
  expect(screen.queryByRole("dialog")).toBeNull();
});

test("the user's own order is kept, and the old one comes back when that fails", async () => {
  const names = () =>
    screen
      .getAllByRole("listitem")
      .toSorted((a, b) => Number(a.style.order) - Number(b.style.order))
      .map((row) => row.querySelector(".font-medium")!.textContent);
  const handle = screen.getByRole("button", { name: "移动“实验室”" });
  for (const key of [" ", "ArrowDown", "ArrowDown", " "]) fireEvent.keyDown(handle, { key });
  await waitFor(() =>
    expect(fakeRelays.services.map(({ slugKey }) => slugKey)).toEqual(["mine", "grok", "lab"]),
  );
  expect(names()).toEqual(["Korvel", "我的账号", "Grok", "实验室"]);

  bridge.answer("reorder_custom_relay_services", () => {
    throw "排序未生效：列表已发生变化，请重试";
  });
  for (const key of [" ", "ArrowUp", " "]) fireEvent.keyDown(handle, { key });
  await screen.findByText("排序未生效：列表已发生变化，请重试");
  await waitFor(() => expect(names()).toEqual(["Korvel", "我的账号", "Grok", "实验室"]));
});

test("a ChatGPT account signs in with a code; closing the dialog gives up", async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  const start = async () => {
    await click("登录 ChatGPT");
    await click("获取验证码");
    await screen.findByText("KQZT-8RWD");
  };
  await start();
  await click("取消");
  expect(bridge.callsOf("cancel_provider_oauth")).toEqual([{ ownerUserId: "u1", loginId: "login-1" }]);

  await start();
  await vi.advanceTimersByTimeAsync(5_000);
  const saved = { ...relays[1]!, id: "new", name: "ChatGPT", slugKey: "chatgpt" };
  const summary = { korvelPosition: 0, services: [...relays, saved] };
  bridge.answer("poll_provider_oauth", () => ({
    status: "complete",
    interval: 0,
    saved: { id: "new", summary },
  }));
  await vi.advanceTimersByTimeAsync(5_000);
  await screen.findByText("“ChatGPT”已登录");
  expect(bridge.callsOf("poll_provider_oauth")).toHaveLength(2);
  expect(bridge.callsOf("cancel_provider_oauth")).toHaveLength(1);
  vi.useRealTimers();
});

test("a service that doesn't answer holds nobody up", async () => {
  bridge.answer("test_custom_relay_service", () => new Promise(() => {}));
  await click("测试“实验室”");
  await click("测试");
  await screen.findByText("正在等待回答…");
  await userEvent.click(screen.getAllByRole("button", { name: "关闭" }).at(-1)!);
  expect(screen.queryByRole("dialog")).toBeNull();
});

test("a reset whose result is unknown is asked about again, not ordered twice", async () => {
  bridge.answer("reset_provider_oauth_quota", ({ requestId }) => {
    fakeRelays.quota = { ...quota(), pendingResetId: requestId };
    throw "额度恢复结果尚未确认。";
  });
  await click("“我的账号”的账号和额度");
  await click("立即恢复额度");
  await screen.findByText(/现在还有 2 次/);
  await click("恢复额度");
  await within(screen.getByRole("dialog")).findByText("额度恢复结果尚未确认。");
  await click("取消");

  const snapshot = quota();
  snapshot.windows[0]!.remainingPercent = 100;
  bridge.answer("reset_provider_oauth_quota", () => ({ applied: true, snapshot, message: null }));
  await click("核对结果");
  await screen.findByText(/不会重复消耗/);
  await userEvent.click(within(screen.getByRole("dialog")).getByRole("button", { name: "核对结果" }));
  await screen.findByText(/剩余 100% · /);
  const [first, second] = bridge.callsOf("reset_provider_oauth_quota");
  expect(second!.requestId).toBe(first!.requestId);
});

test("what CC Switch has is taken over, and what could not be is named", async () => {
  bridge.answer("import_cc_switch_codex_providers", () => ({
    imported: 0,
    skipped: [{ name: "公司网关", reason: "未读到该配置的 API Key" }],
    summary: { korvelPosition: 0, services: relays },
  }));
  await click("从 CC Switch 导入");
  await click("导入 1 个");
  await screen.findByText(/未读到该配置的 API Key/);
  expect(bridge.callsOf("import_cc_switch_codex_providers")[0]!.items.map(({ id }) => id)).toEqual(["c1"]);
});
