import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { fillSamples, user } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import type { CustomRelayServiceSummary, ModelBinding } from "../../native/contract";
import { signIn } from "../../signin/lifecycle";
import { korvelId, planOf, providersOf } from "./rules";
import { applied, untouched } from "./samples";
import WorkBuddy from "./View";

const relay = (change: Partial<CustomRelayServiceSummary>): CustomRelayServiceSummary => ({
  id: "r1",
  name: "Work",
  baseUrl: "https://work.example/v1",
  websiteUrl: "",
  hasApiKey: true,
  oauth: null,
  slugKey: "work",
  ...change,
});
const reasoning = {
  "gpt-0": { efforts: ["none", "low"], defaultEffort: null },
  "gpt-1": { efforts: ["none"], defaultEffort: null },
};
const providers = (count: number, services: CustomRelayServiceSummary[] = [], bound: ModelBinding[] = []) =>
  providersOf({
    services,
    injections: { work: { enabled: true, customModels: ["gpt-1", "own"], modelReasoning: reasoning } },
    defaultModels: Array.from({ length: count }, (_, n) => `gpt-${n}`),
    bound,
  });

test("a provider that can't be used says why", () => {
  const reasons = providers(2, [
    relay({}),
    relay({ id: "r2", hasApiKey: false }),
    relay({ id: "r3", oauth: { provider: "chatgpt", accountId: "a" } }),
    relay({ id: "r4", slugKey: "empty" }),
  ]).map(({ reason }) => reason);
  expect(reasons).toEqual([null, null, "keyRequired", "oauthPending", "configureModels"]);
  const [, service] = providers(2, [relay({})]);
  expect(service!.models.map(({ model }) => model)).toEqual(["gpt-0", "gpt-1", "own"]);
  expect(service!.models.map(({ supportsReasoning }) => supportsReasoning)).toEqual([true, false, false]);
});

test("applying is offered where it would change something", () => {
  const can = (status: Partial<typeof untouched>, selected: string[], count = 2) => {
    const all = { ...untouched, ...status };
    return planOf(all, providers(count, [], all.models), new Set(selected)).canApply;
  };
  const done = applied(providers(2)[0]!.models);
  expect(can({}, [])).toBe(false);
  expect(can({}, [korvelId])).toBe(true);
  expect(can(done, [korvelId])).toBe(false);
  expect(can({ ...done, running: false }, [korvelId])).toBe(true);
  expect(can({ ...done, conflictCount: 1 }, [korvelId], 3)).toBe(false);
  expect(can({ foreignOwner: true }, [korvelId])).toBe(false);
  expect([can({}, [korvelId], 100), can({}, [korvelId], 101)]).toEqual([true, false]);
});

test("models go to WorkBuddy after the user has agreed, and come back", async () => {
  fillSamples(bridge, service);
  const work = relay({ slugKey: "work" });
  bridge.answer("read_custom_relay_config", () => ({ korvelPosition: 0, services: [work] }));
  signIn({ token: "t1", user });
  localStorage.setItem(
    `korvel.customRelay.injection.${user.id}`,
    JSON.stringify({ version: 3, providers: { work: { enabled: false, customModels: ["kimi"] } } }),
  );
  const click = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));
  show(<WorkBuddy />);

  await userEvent.click(await screen.findByRole("switch", { name: /^Work/ }));
  await click("应用到 WorkBuddy");
  await screen.findByText(/直接发往 Work（https:\/\/work\.example\/v1）/);
  await click("接入");
  await screen.findByText("WorkBuddy 可以使用 1 个模型");
  expect(bridge.callsOf("workbuddy_apply").at(-1)).toMatchObject({
    expectedRevision: "r1",
    models: [{ providerId: "r1", model: "kimi" }],
  });

  bridge.answer("workbuddy_remove", () => {
    throw "WorkBuddy 配置已发生变化，请重新检测后核对。";
  });
  await click("移除接入");
  await userEvent.click((await screen.findAllByRole("button", { name: "移除接入" })).at(-1)!);
  await waitFor(() =>
    expect(screen.getByRole("alert").textContent).toBe("WorkBuddy 配置已发生变化，请重新检测后核对。"),
  );
});

test("a chosen folder stays when its models are removed", async () => {
  fillSamples(bridge, service);
  signIn({ token: "t1", user });
  let known: string | null = "/chosen";
  bridge
    .answer("workbuddy_status", ({ configDirectory }) => ({
      ...(known ? applied(providers(1)[0]!.models) : untouched),
      directory: configDirectory ?? known ?? "/usual",
    }))
    .answer("workbuddy_remove", () => {
      known = null;
      return { retainedCount: 0 };
    });
  show(<WorkBuddy />);
  await userEvent.click(await screen.findByRole("button", { name: "移除接入" }));
  await userEvent.click((await screen.findAllByRole("button", { name: "移除接入" })).at(-1)!);
  await waitFor(() => expect(screen.queryByRole("button", { name: "移除接入" })).toBeNull());
  expect(screen.getByText("/chosen")).toBeTruthy();
});

test("what can't be read is named, and an unsuitable folder leaves the present one in place", async () => {
  fillSamples(bridge, service);
  signIn({ token: "t1", user });
  const refused = "请选择绝对路径的 WorkBuddy 配置目录。";
  bridge
    .answer("workbuddy_status", ({ configDirectory }) => {
      if (configDirectory === "/proc") throw refused;
      return { ...untouched, directory: "/usual" };
    })
    .answer("read_custom_relay_config", () => {
      throw "供应商文件已损坏";
    })
    .answerShell("dialog|open", () => "/proc");
  show(<WorkBuddy />);
  await screen.findByText(/供应商文件已损坏/);
  await userEvent.click(screen.getByRole("button", { name: "更换" }));
  await screen.findByText(refused);
  expect(screen.getByText("/usual")).toBeTruthy();
});

test("where the remembered folder can't be read, another one can be chosen", async () => {
  fillSamples(bridge, service);
  signIn({ token: "t1", user });
  bridge
    .answer("workbuddy_status", ({ configDirectory }) => {
      if (configDirectory !== "/other") throw "无法读取 WorkBuddy 配置，请检查目录权限。";
      return { ...untouched, directory: "/other" };
    })
    .answerShell("dialog|open", () => "/other");
  show(<WorkBuddy />);
  await userEvent.click(await screen.findByRole("button", { name: "选择其他目录" }));
  await screen.findByText("/other");
});
