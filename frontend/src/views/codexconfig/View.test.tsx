import { act, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import type { FakeCodex } from "../../../test/fakeCodex";
import { fillConfig } from "../../../test/sampleConfig";
import { fillSamples, user } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { korvelService } from "../../service/control";
import { signIn } from "../../signin/lifecycle";
import { linkOf } from "./rules";
import { readAgain } from "./snapshot";
import CodexConfig from "./View";

let codex: FakeCodex;
let config: ReturnType<typeof fillConfig>;

beforeEach(async () => {
  codex = fillSamples(bridge, service);
  config = fillConfig(bridge);
  signIn({ token: "t1", user });
  korvelService.reset();
  await korvelService.start();
  show(<CodexConfig />);
  await screen.findByText("请求经由这台电脑上的 Korvel 发送。");
});

const click = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));

test("the default model and its effort are saved against what the file holds now", async () => {
  const [model, effort] = [await screen.findByLabelText("默认模型"), screen.getByLabelText("思考强度")];
  await waitFor(() => within(model).getByText("GPT-5.5 mini"));
  await userEvent.selectOptions(model, "GPT-5.5 mini");
  expect(
    within(effort)
      .getAllByRole("option")
      .map(({ textContent }) => textContent),
  ).toEqual(["模型默认", "low"]);
  await click("保存");
  await screen.findByText("默认模型已保存");
  expect(bridge.callsOf("set_codex_model_defaults")).toEqual([
    {
      selection: { model: "gpt-5.5-mini", effort: null },
      expected: { model: "gpt-5.5", effort: "high" },
      expectedProvider: "custom",
    },
  ]);
});

test("the file is edited as text; what somebody else has changed meanwhile is not lost", async () => {
  const text = "配置在保存前发生变化，未保存任何改动：配置文件在编辑期间已被其它程序修改，请刷新后再保存";
  bridge.answer("save_codex_config_editor", () => {
    throw text;
  });
  await click("编辑");
  const editor = screen.getByRole("textbox", { name: "config.toml" });
  await userEvent.clear(editor);
  await userEvent.type(editor, 'model = "x"');
  await click("保存文件");
  expect((await screen.findByRole("alert")).textContent).toBe(text);

  bridge.answer("save_codex_config_editor", ({ input }) => {
    config.config.content = input.content;
    return null;
  });
  await click("保存文件");
  await screen.findByText('model = "x"');
  expect(bridge.callsOf("save_codex_config_editor").at(-1)!.input).toEqual({
    expectedHash: "h1",
    content: 'model = "x"',
  });
});

test("the view follows the service, but leaves text alone that the user is editing", async () => {
  const { route } = config.digest;
  bridge.answer("read_codex_config_snapshot", () => {
    const owner = codex.owner ?? "official";
    return { ...config, digest: { ...config.digest, route: { ...route, owner } } };
  });
  await click("编辑");
  const editor = screen.getByRole<HTMLTextAreaElement>("textbox", { name: "config.toml" });
  await userEvent.type(editor, "# 我的");

  const ends: (() => Promise<unknown>)[] = [
    () => korvelService.stop(),
    () => korvelService.start(() => false), // Fails, and is undone.
    () => {
      codex.owner = null;
      return korvelService.lookAtOwnership();
    },
  ];
  for (const end of ends) {
    await act(end);
    await screen.findByText("Codex 使用它自己的账号。");
    await act(() => korvelService.start());
    await screen.findByText("请求经由这台电脑上的 Korvel 发送。");
  }
  expect(editor.value).toMatch(/# 我的$/);
});

test("a reset gives Codex its own setup back, also when only remains of Korvel's are left", async () => {
  const reset = async () => {
    await click("恢复官方配置");
    const dialog = screen.getByRole("dialog");
    within(dialog).getByText("信任的项目（1）");
    await userEvent.click(within(dialog).getByRole("button", { name: "恢复官方配置" }));
  };
  await reset();
  await waitFor(() => expect(codex.requestsGoTo).toBe("elsewhere"));
  codex.owner = "desktop";
  bridge.answer("clear_relay_config", () => {
    throw "配置正被其他程序修改";
  });
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  await reset();
  await within(await screen.findByRole("dialog")).findByText("配置正被其他程序修改");
});

test("a file that is no TOML is named with the fault's place, and opened where it can be mended", async () => {
  const fault = "第 3 行第 9 个字符：字符串缺少右引号";
  config.digest.parsed = false;
  bridge.answer("list_codex_projects", () => {
    throw `解析当前工具项目配置失败: ${fault}`;
  });
  bridge.answerShell("opener|reveal_item_in_dir", () => null);
  await readAgain();
  await screen.findByText(new RegExp(fault));
  expect(screen.queryByRole("button", { name: "编辑" })).toBeNull();
  await click("打开所在文件夹");
  expect(bridge.calls.at(-1)).toEqual({
    name: "plugin:opener|reveal_item_in_dir",
    args: { path: config.config.path },
  });
});

test.each<[string | null, object | null, string]>([
  [null, null, "not-local"],
  ["https://relay.example/v1", { port: 443 }, "not-local"],
  ["http://127.0.0.1:43127/v1", null, "unknown"],
  ["http://127.0.0.1:43127/v1", { port: 43127 }, "serving"],
  ["http://127.0.0.1:43127/v1", { port: 43127, upstreamConfigured: false }, "not-serving"],
  ["http://127.0.0.1:43127/v1", { port: 43128 }, "not-serving"],
])("a configuration that names %s, with the proxy at %j, is %s", (baseUrl, proxy, link) => {
  const running = { running: true, upstreamConfigured: true, port: 1, localToken: null, generation: null };
  const status = { ...running, requestsTotal: 0, requestsActive: 0, maxConcurrency: null, ...proxy };
  expect(linkOf(baseUrl, proxy && status)).toBe(link);
});
