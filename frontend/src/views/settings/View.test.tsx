import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { refusal } from "../../../test/fakeService";
import { fillSamples, user } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { session } from "../../session/session";
import { restoreSession } from "../../signin/lifecycle";
import Settings from "./View";

beforeEach(async () => {
  fillSamples(bridge, service);
  await restoreSession();
});

const click = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));
const toggle = (name: RegExp) => userEvent.click(screen.getByRole("switch", { name }));
const isOn = (name: RegExp) => screen.getByRole("switch", { name }).getAttribute("aria-checked") === "true";

test("another phone number needs the old one's word", async () => {
  service.answer("POST /api/account/phone/verify-old", ({ body }: { body: unknown }) =>
    (body as { code: string }).code === "246810" ? { ticket: "p1" } : refusal(400, "invalid", "验证码不正确"),
  );
  service.answer("POST /api/account/phone", { user: { ...user, phone: "13900139000" } });
  show(<Settings target={null} />);
  await click("更换");
  const next = screen.getByRole<HTMLButtonElement>("button", { name: "下一步" });
  await userEvent.type(screen.getByLabelText("验证码"), "12x34");
  await userEvent.click(next);
  await screen.findByText("验证码不正确");

  await userEvent.clear(screen.getByLabelText("验证码"));
  await click("获取验证码");
  await waitFor(() => expect(next.disabled).toBe(false));
  await userEvent.click(next);
  await userEvent.type(await screen.findByLabelText("新手机号"), "13900139000");
  await click("获取验证码");
  await waitFor(() => expect(screen.getByLabelText<HTMLInputElement>("验证码").value).toBe("246810"));
  await click("确认更换");
  await screen.findByText("139****9000");
  expect(service.requestsTo("POST /api/account/phone")[0]!.body).toEqual({
    phone: "13900139000",
    code: "246810",
    ticket: "p1",
  });
  expect(session.get().current).toEqual({ token: "t1", user: { ...user, phone: "13900139000" } });
});

test("a new team's name is sent without needless blanks", async () => {
  const workspace = { id: "team-2", name: "新 团队", role: "owner" };
  service.answer("POST /api/team/workspaces", { workspace });
  show(<Settings target={null} />);
  await click("新建团队");
  const dialog = await screen.findByRole("dialog");
  const create = within(dialog).getByRole<HTMLButtonElement>("button", { name: "创建" });
  await userEvent.type(within(dialog).getByLabelText("团队名称"), "   ");
  expect(create.disabled).toBe(true);
  await userEvent.type(within(dialog).getByLabelText("团队名称"), "新   团队 ");
  await userEvent.click(create);
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect(service.requestsTo("POST /api/team/workspaces")[0]!.body).toEqual({ name: "新 团队" });
});

test("switches show what holds, also after a failure", async () => {
  bridge
    .answer("set_network_proxy_mode", () => {
      throw "无法保存网络连接设置";
    })
    .answer("set_prevent_sleep", () => {
      throw "当前系统无法阻止自动睡眠：x";
    })
    .answerShell("autostart|disable", () => {
      throw "x";
    });
  show(<Settings target={null} />);
  await waitFor(() => expect([isOn(/登录电脑时启动/), isOn(/使用系统代理/)]).toEqual([true, false]));
  await toggle(/登录电脑时启动/);
  await toggle(/使用系统代理/);
  await screen.findByText("代理设置没有保存，请重试");
  await toggle(/防止电脑自动睡眠/);
  await screen.findByText("当前系统无法阻止自动睡眠：x");
  expect([/登录电脑时启动/, /使用系统代理/, /防止电脑自动睡眠/].map(isOn)).toEqual([true, false, false]);

  bridge.emit("network-proxy-changed", { mode: "system" });
  await waitFor(() => expect(isOn(/使用系统代理/)).toBe(true));
  bridge.answer("notification_authorization", () => "denied");
  window.dispatchEvent(new Event("focus"));
  await screen.findByRole("button", { name: "打开系统设置" });
});

test("every computer but this one can be signed out", async () => {
  service.answer("DELETE /api/account/devices", {});
  show(<Settings target={null} />);
  const buttons = await screen.findAllByRole("button", { name: "下线" });
  expect(buttons).toHaveLength(2);
  await userEvent.click(buttons[1]!);
  await userEvent.click(within(screen.getByRole("dialog")).getByRole("button", { name: "下线" }));
  await waitFor(() => expect(service.requestsTo("GET /api/account/devices")).toHaveLength(2));
  expect(service.requestsTo("DELETE /api/account/devices")[0]!.body).toEqual({
    kind: "desktop",
    deviceId: "0123456789abc",
  });
});
