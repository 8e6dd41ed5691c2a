import { act, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { App } from "../../../test/app";
import type { FakeCodex } from "../../../test/fakeCodex";
import { fillSamples } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { place } from "../../navigation";
import { giveConsent } from "../../relays/choice";
import { restoreSession } from "../../signin/lifecycle";

let codex: FakeCodex;
/** The ids of the command-line requests whose callers are still waiting for an answer. */
let active: Set<string>;
let number = 0;

beforeEach(async () => {
  codex = fillSamples(bridge, service);
  active = new Set();
  bridge
    .answer("desktop_cli_claim", ({ id }) => active.has(id))
    .answer("desktop_cli_request_active", ({ id }) => active.has(id))
    .answer("desktop_cli_complete", () => null)
    .answerShell("event|emit", () => null)
    .answerShell("window|set_title", () => null);
  place.set({ view: "overview", target: null, visit: 0 });
  await restoreSession();
  render(<App />);
  await screen.findByRole("heading", { name: "服务已开启" });
});

function begin(method: string, params: unknown = {}) {
  const id = `r${++number}`;
  active.add(id);
  act(() => bridge.emit("desktop-cli-request", { id, method, params }));
  return id;
}
const outcomeOf = (id: string) =>
  bridge.callsOf("desktop_cli_complete").find((completed) => completed.id === id);

/** Sends a request as the command line does. Returns its result, or the text of its failure. */
async function ask(method: string, params?: unknown) {
  const id = begin(method, params);
  await waitFor(() => expect(outcomeOf(id)).toBeDefined());
  const { result, error } = outcomeOf(id)!;
  return error ?? result;
}

const end = (id: string) => {
  active.delete(id);
  const entry = { id, atMs: 1, method: "desktop.service.stop", status: "unknown" };
  act(() => bridge.emit("desktop-cli-log", entry));
};

test("the service goes off by the command line only when the user agrees in time", async () => {
  const late = begin("desktop.service.stop");
  await screen.findByText("这台电脑上的一个程序通过命令行请求关闭服务。");
  expect(await ask("desktop.settings.get")).toBe("Desktop 正在处理另一项 CLI 操作，请稍后重试。");
  end(late);
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect(outcomeOf(late)!.error).toBe("本次请求已结束，请检查 Desktop 状态后再发起操作。");

  const refused = begin("desktop.service.stop");
  await userEvent.click(await screen.findByRole("button", { name: "取消" }));
  await waitFor(() => expect(outcomeOf(refused)!.error).toBe("停止服务操作已取消。"));
  expect(codex.requestsGoTo).toBe("korvel");

  const agreed = begin("desktop.service.stop");
  await userEvent.click(await screen.findByRole("button", { name: "关闭服务" }));
  await waitFor(() => expect(outcomeOf(agreed)!.result).toEqual({ active: false }));
  expect(codex.requestsGoTo).toBe("elsewhere");

  // If the caller stops waiting while Korvel's service is being switched on, the service must stay off.
  bridge.answer("read_codex_config_snapshot", () => {
    end(abandoned);
    throw "";
  });
  const abandoned = begin("desktop.service.start");
  await screen.findByText(/本次请求已结束，请检查服务当前状态后再操作。/);
  expect(codex.requestsGoTo).toBe("elsewhere");

  expect(await ask("desktop.service.start")).toEqual({ active: true });
  expect(codex.requestsGoTo).toBe("korvel");
});

test("providers change only to what the user has agreed to", async () => {
  const { providers } = (await ask("desktop.providers.list")) as {
    providers: { id: string; baseUrl: string }[];
  };
  const relayService = providers[1]!;
  expect(await ask("desktop.providers.use", { id: 3 })).toBe("请选择有效的供应商。");
  expect(await ask("desktop.providers.use", { id: "gone" })).toBe("该供应商不存在，请刷新供应商列表。");
  expect(await ask("desktop.providers.use", relayService)).toBe(
    "请先在 Desktop 的「Pivra」中确认使用该供应商。",
  );
  giveConsent(relayService);
  expect(await ask("desktop.providers.use", relayService)).toEqual({ selectedId: relayService.id });
  expect(await ask("desktop.providers.list")).toMatchObject({ activeId: relayService.id, mode: "exclusive" });
  expect(await ask("desktop.providers.use", { id: "korvel" })).toEqual({ selectedId: "korvel" });
});

test("settings are written for the request, whatever else the caller sends", async () => {
  bridge
    .answer("set_codex_model_defaults", () => true)
    .answer("save_context_window_setting", () => null)
    .answer("set_network_proxy_mode", ({ mode }) => ({ mode }));
  const set = (key: string, value: unknown) => ask("desktop.settings.set", { key, value });
  expect(await set("networkProxy", "System")).toBe("网络代理设置必须为 direct 或 system。");
  expect(await set("networkProxy", "system")).toEqual({ mode: "system" });
  expect(await set("theme", "dark")).toBe("请提供有效的设置对象。");
  expect(await set("theme", {})).toBe("不支持该设置项。");

  const selection = { model: "gpt-5.5", effort: null };
  const value = { selection, expected: selection, cliRequestId: null, other: 1 };
  expect(await set("codexDefaults", value)).toEqual({ saved: true });
  const [written] = bridge.callsOf("set_codex_model_defaults");
  expect(written).toEqual({ selection, expected: selection, cliRequestId: `r${number}` });
  const windows = { mode: "global", global: 400_000, perModel: {} };
  expect(await set("contextWindow", windows)).toEqual({ applied: "applied", saved: true });
  expect(bridge.callsOf("save_context_window_setting")[0]).toMatchObject({
    config: windows,
    cliRequestId: `r${number}`,
  });
});

test("views open by their names, and a request that was answered already is left alone", async () => {
  expect(await ask("desktop.open", { page: "Overview" })).toBe("该页面不可用。");
  expect(await ask("desktop.open", { page: "automation" })).toEqual({ page: "automation" });
  await screen.findByRole("heading", { name: "Quenda" });
  expect(await ask("desktop.close")).toBe("不支持该 Desktop 操作。");
  act(() =>
    bridge.emit("desktop-cli-request", { id: "late", method: "desktop.open", params: { page: "usage" } }),
  );
  await ask("desktop.settings.get").catch(() => {});
  expect(outcomeOf("late")).toBeUndefined();
  expect(place.get().view).toBe("automation");
});
