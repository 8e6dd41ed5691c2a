import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { fillSamples, user } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { signIn } from "../../signin/lifecycle";
import { done } from "./samples";
import LocaleFix from "./View";

test("a proxy of the user's own stops the repair until the user insists", async () => {
  fillSamples(bridge, service);
  signIn({ token: "t1", user });
  bridge.answer("fix_codex_locale", ({ acknowledgedPreflightReason }) =>
    acknowledgedPreflightReason
      ? done
      : {
          ...done,
          ok: false,
          reason: "proxy_not_applied",
          systemProxyReason: "proxy_software",
          canOverride: true,
          awaitingConfirmation: false,
          detected: [{ kind: "proxy_software", name: "clash" }],
        },
  );
  const click = async (name: string) =>
    userEvent.click((await screen.findAllByRole("button", { name })).at(-1)!);
  show(<LocaleFix />);
  await click("开始修复");
  await click("开始修复");
  await screen.findByText("代理软件：clash");
  await click("仍然修复");
  await screen.findByText("请查看 ChatGPT 的界面");
  bridge.answer("finish_codex_locale_fix", () => {
    throw "系统代理没有恢复";
  });
  await click("关闭");
  await screen.findAllByText("系统代理没有恢复");
  bridge.answer("finish_codex_locale_fix", () => null);
  await click("关闭");
  await screen.findByText("界面语言已修复");
  const [first] = bridge.callsOf("fix_codex_locale");
  expect(first!.config).toMatchObject({
    wsBase: expect.stringMatching(/^ws.*\/remote-ws$/),
    authToken: "t1",
  });
});
