import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { refusal } from "../../test/fakeService";
import { fillSamples, user } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import { show } from "../../test/show";
import { session } from "../session/session";
import { signIn, signOut } from "./lifecycle";
import { SignIn } from "./View";

const phoneField = () => screen.getByLabelText<HTMLInputElement>("手机号");
const codeField = () => screen.getByLabelText<HTMLInputElement>("验证码");
const button = (name: string) => screen.getByRole<HTMLButtonElement>("button", { name });
const ready = (name: string) => waitFor(() => expect(button(name).disabled).toBe(false));
const click = (name: string) => userEvent.click(button(name));

let inviteRequired: boolean;

beforeEach(() => {
  fillSamples(bridge, service);
  service.answer("POST /api/health", {});
  session.set({ phase: "signedOut", current: null });
  inviteRequired = false;
  service.answer("POST /api/auth/registration-requirement", () => ({
    inviteRequired,
    notice: "内测期间限量开放",
  }));
  service.answer("POST /api/auth/send-code", { devCode: "246810" });
});

test("a number and its code sign in", async () => {
  service.answer("POST /api/auth/verify", { token: "t1", user });
  show(<SignIn expired={false} />);
  await userEvent.type(phoneField(), "138-0013-8000");
  expect(phoneField().value).toBe("13800138000");
  await ready("获取验证码");
  expect(service.requestsTo("POST /api/auth/registration-requirement")).toHaveLength(1);

  await userEvent.type(phoneField(), "{Enter}");
  await waitFor(() => expect(codeField().value).toBe("246810"));
  expect(button("60s").disabled).toBe(true);

  await click("登录");
  await waitFor(() => expect(session.get().current).toEqual({ token: "t1", user }));
  const [{ headers, body }] = service.requestsTo("POST /api/auth/verify") as [(typeof service.requests)[0]];
  expect(headers).not.toHaveProperty("authorization");
  expect(body).toMatchObject({
    phone: "13800138000",
    code: "246810",
    client: "desktop",
    deviceLabel: "工作室的电脑",
  });
});

test("an unknown number needs an invitation that was accepted for it", async () => {
  inviteRequired = true;
  service.answer("POST /api/auth/validate-invite-code", ({ body }) =>
    (body as { inviteCode: string }).inviteCode === "GOOD"
      ? { inviteRequired }
      : refusal(400, "invalid", "邀请码无效"),
  );
  show(<SignIn expired={false} />);
  await userEvent.type(phoneField(), "13800138000");
  const invitation = await screen.findByRole("dialog", { name: "需要邀请码才能注册" });
  expect(invitation.textContent).toContain("内测期间限量开放");
  await userEvent.type(within(invitation).getByLabelText("邀请码"), "BAD{Enter}");
  expect((await within(invitation).findByRole("alert")).textContent).toBe("邀请码无效");
  await userEvent.clear(within(invitation).getByLabelText("邀请码"));
  await userEvent.type(within(invitation).getByLabelText("邀请码"), " GOOD {Enter}");
  await ready("获取验证码");

  await userEvent.type(phoneField(), "{Backspace}1");
  await click((await screen.findByRole("button", { name: "换个手机号" })).textContent!);
  expect(button("获取验证码").disabled).toBe(true);
  expect(button("填写邀请码")).toBeTruthy();
});

test("a registration that fails begins again with a new text message", async () => {
  service.answer("POST /api/auth/verify", ({ body }) =>
    "registerTicket" in (body as object)
      ? refusal(400, "used", "邀请码已被使用")
      : { inviteRequired: { registerTicket: "r1", notice: null } },
  );
  show(<SignIn expired={false} />);
  await userEvent.type(phoneField(), "13800138000");
  await ready("获取验证码");
  await userEvent.type(codeField(), "1234{Enter}");
  await userEvent.type(await screen.findByLabelText("邀请码"), "OLD{Enter}");
  expect((await screen.findByRole("alert")).textContent).toBe("登录失败:邀请码已被使用");
  expect(codeField().value).toBe("");
  expect(service.requests.at(-1)!.body).toMatchObject({ registerTicket: "r1", inviteCode: "OLD" });
});

test("a full account gives up one of its computers", async () => {
  const devices = [
    { deviceId: "0123456789abc", label: null, online: true, lastSeenAt: null, createdAt: null },
    { deviceId: "d2", label: "旧电脑", online: false, lastSeenAt: null, createdAt: null },
  ];
  service.answer("POST /api/auth/verify", ({ body }) =>
    "kickDeviceId" in (body as object)
      ? { token: "t2", user }
      : { deviceLimit: { maxDevices: 2, devices, loginTicket: "l1" } },
  );
  show(<SignIn expired />);
  expect(screen.getByText("登录已过期,请重新登录。")).toBeTruthy();
  await userEvent.type(phoneField(), "13800138000");
  await ready("获取验证码");
  await userEvent.type(codeField(), "1234{Enter}");
  await screen.findByRole("dialog", { name: "这个账号最多同时登录 2 台电脑" });
  expect(screen.getByRole("radio", { checked: true }).textContent).toContain("电脑 01234567");
  await click("取消");
  expect(codeField().value).toBe("1234");

  await click("登录");
  await userEvent.click(await screen.findByRole("radio", { name: /旧电脑/ }));
  await click("下线选中的电脑并登录");
  await waitFor(() => expect(session.get().current?.token).toBe("t2"));
  expect(service.requestsTo("POST /api/auth/verify").at(-1)!.body).toMatchObject({
    kickDeviceId: "d2",
    loginTicket: "l1",
    code: "1234",
  });
});

test("who leaves while Codex's file is locked learns that Codex can't work, and restores it here", async () => {
  let locked = true;
  bridge.answer("clear_relay_config", () => {
    if (locked) throw "另一个程序正在修改本机配置，请稍后重试。";
    return null;
  });
  service.answer("POST /api/relay/revoke", {});
  signIn({ token: "t1", user });
  await signOut();
  show(<SignIn expired={false} />);
  screen.getByText("另一个程序正在修改本机配置，请稍后重试。还原之前，Codex 无法工作。");
  locked = false;
  await click("重试");
  await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());
});
