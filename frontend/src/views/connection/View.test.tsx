import { act, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import type { FakeCodex } from "../../../test/fakeCodex";
import { refusal } from "../../../test/fakeService";
import { fillSamples } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { routes } from "../../account/routes/client";
import { korvelService } from "../../service/control";
import { restoreSession } from "../../signin/lifecycle";
import { RoutesCard } from "./RoutesCard";
import { probe } from "./samples";
import Connection from "./View";

let codex: FakeCodex;

beforeEach(async () => {
  codex = fillSamples(bridge, service);
  await restoreSession();
  await routes.start();
  korvelService.reset();
  await korvelService.start();
});

const click = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));

test("a void key is replaced, and the proxy goes on with the new one", async () => {
  let valid = false;
  bridge.answer("probe_relay_via_proxy", () =>
    valid ? probe : { ...probe, status: 401, rawError: "HTTP 401" },
  );
  bridge.answer("update_codex_proxy_upstream", ({ config }) => {
    codex.proxy!.upstream = config;
    valid = true;
    return null;
  });
  service.answer("POST /api/relay/refresh-key", refusal(429, "slow_down", "操作太频繁，请稍后再试"));
  show(<Connection target={null} />);
  await screen.findByText("发现 1 个问题");
  await click("更换密钥");
  await screen.findByText("操作太频繁，请稍后再试");

  service.answer("POST /api/relay/refresh-key", {
    apiKey: "qoz-new",
    model: "gpt-5.5",
    providerId: "custom",
  });
  await click("更换密钥");
  await screen.findByText("一切正常，Codex 可以使用");
  expect(codex.proxy!.upstream!.apiKey).toBe("qoz-new");
  expect(bridge.callsOf("codex_doctor_summary")).toHaveLength(1);
});

test("a proxy that catches Codex's requests is named with the line that mends it", async () => {
  const line = "NO_PROXY=corp,127.0.0.1,localhost";
  bridge
    .answer("environment_names_proxy", () => true)
    .answer("codex_detour", () => ({ file: "/home/ann/.codex/.env", line }));
  show(<Connection target={null} />);
  await screen.findByText("发现 1 个问题");
  screen.getByText(line);
  screen.getByText("Korvel 直接连接网络 · 环境变量指定了代理");
});

test("a switch of the service is followed by a new check", async () => {
  await korvelService.stop();
  show(<Connection target={null} />);
  await screen.findByText("Codex 没有使用 Korvel，请开启服务。");
  await act(() => korvelService.start());
  await screen.findByText("一切正常，Codex 可以使用");
});

test("without the proxy, Korvel's service itself is asked, and the diagnostics tell all", async () => {
  await korvelService.stop();
  bridge.answer("probe_relay_via_proxy", () => ({ ...probe, proxyRunning: false, status: null }));
  service.answer("POST /v1/responses", refusal(500, "down", "no upstream"));
  const written = vi.fn(async () => {});
  Object.defineProperty(navigator, "clipboard", { configurable: true, value: { writeText: written } });
  show(<Connection target={null} />);
  await screen.findByText("本地通道没有运行，测试请求直接发往中转站。");
  expect(service.requestsTo("POST /v1/responses")[0]).toMatchObject({
    headers: { authorization: "Bearer qoz-key" },
    body: { model: "gpt-5.5", input: "ping", stream: false, max_output_tokens: 16 },
  });
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>("button", { name: "复制诊断信息" }).disabled).toBe(false),
  );
  await click("复制诊断信息");
  await screen.findByText("诊断信息已复制，可以发给客服");
  const [[text]] = written.mock.calls as unknown as [[string]];
  expect(text.replace(/时间: .*|\d+ ms/g, "…")).toBe(`Korvel 连接自检
版本: 0.41.50
…

Codex 的配置: 失败
中转站的连接: 通过
密钥: 通过
套餐额度: 通过
模型的回答: 失败
Korvel 直接连接网络 · 系统未设置代理
  - 主线路 … [使用中]
选路方式: 自动选优

技术细节:
  {"error":{"code":"down","message":"no upstream"}}

codex doctor(终端 CLI 0.177.3 · report v1):
config: ok
network: ok`);
});

test.each([
  [17, "它现在比主线路更快，不影响使用。"],
  [null, "主线路恢复后会自动切回，不影响使用。"],
])("in use beside a main route of %s ms, a backup says why", async (ms, text) => {
  const entry = (id: string) => ({
    id,
    name: id,
    baseUrl: `https://${id}.example/v1`,
    primary: id === "main",
  });
  const catalog = { schemaVersion: 1, version: "1", routes: [entry("main"), entry("other")] };
  const preferences = { catalog, custom: [], manualId: null };
  const state = {
    origin: "https://other.example",
    origins: [],
    revision: 1,
    preferences,
    catalog,
    manualId: null,
  };
  const measurements = { "https://main.example": { ms, from: "probe" as const, atMs: 0 } };
  routes.view.set({ development: false, state, measurements });
  show(<RoutesCard />);
  await screen.findByText(text);
});

test("earlier threads are taken over, and what could not be is said", async () => {
  let left = 12;
  bridge
    .answer("codex_legacy_thread_count", () => ({ active: left, archived: 3 }))
    .answer("adopt_codex_legacy_threads", () => ({ migrated: 0, skipped: "Codex 正在写入" }));
  show(<Connection target={null} />);
  await screen.findByText("Korvel 在这里使用 Codex CLI。");
  await userEvent.click(await screen.findByRole("button", { name: "接入对话" }));
  const confirm = () => userEvent.click(screen.getAllByRole("button", { name: "接入对话" }).at(-1)!);
  await confirm();
  await screen.findByText("没有全部接入：Codex 正在写入");
  bridge.answer("adopt_codex_legacy_threads", () => {
    const migrated = left > 2 ? left - 2 : left;
    left -= migrated;
    return { migrated, skipped: null };
  });
  await confirm();
  await screen.findByText("已接入 10 个对话，重启 Codex 后可见");
  await screen.findByText("另有 2 个对话正在 Codex 中打开，退出 Codex 后可再次接入");
  await userEvent.click(screen.getByRole("button", { name: "接入对话" }));
  await confirm();
  await waitFor(() => expect(screen.queryByText("以前的对话")).toBeNull());
});
