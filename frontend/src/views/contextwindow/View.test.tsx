import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import type { FakeCodex } from "../../../test/fakeCodex";
import { fillSamples, user } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { korvelService } from "../../service/control";
import { signIn } from "../../signin/lifecycle";
import ContextWindow from "./View";

let codex: FakeCodex;

beforeEach(async () => {
  codex = fillSamples(bridge, service);
  signIn({ token: "t1", user });
  korvelService.reset();
  await korvelService.start();
  bridge.calls.length = 0;
  show(<ContextWindow />);
});

const save = () => userEvent.click(screen.getByRole("button", { name: "保存" }));

test("limits are saved and reach the running service; what goes wrong is said", async () => {
  await userEvent.type(await screen.findByLabelText("上限（Token）"), "600000");
  await save();
  await screen.findByText("设置已生效，新的 Codex 会话将使用它");
  expect(codex.windows).toEqual({ mode: "global", global: 600_000, perModel: {} });
  expect(bridge.callsOf("apply_relay_config")).toHaveLength(1);

  bridge.answer("apply_relay_config", () => {
    throw "配置正被其他程序修改";
  });
  await userEvent.click(screen.getByRole("radio", { name: "按模型设置" }));
  await userEvent.type(screen.getByLabelText("GPT-6.2-Astra 的上限"), "400,000");
  await save();
  await screen.findByText("设置已保存，但还没有生效：配置正被其他程序修改");
  expect(codex.windows).toEqual({ mode: "perModel", global: null, perModel: { "gpt-6.2-astra": 400_000 } });
  expect(korvelService.state.get().phase).toBe("active");

  bridge.answer("save_context_window_setting", () => {
    throw "保存设置失败，请稍后重试。";
  });
  await userEvent.click(await screen.findByRole("button", { name: "恢复默认" }));
  await screen.findByText("设置没有保存：保存设置失败，请稍后重试。");
});
