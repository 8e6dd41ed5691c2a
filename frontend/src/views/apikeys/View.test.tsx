import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { refusal } from "../../../test/fakeService";
import { fillSamples } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import ApiKeys from "./View";

test("a new key is shown once, an old one is deleted after a question", async () => {
  fillSamples(bridge, service);
  show(<ApiKeys />);
  await userEvent.click(screen.getByRole("button", { name: "新建密钥" }));
  await userEvent.type(screen.getByLabelText("名称"), " 测试 {Enter}");
  await screen.findByText("qoz-example-5b2e6c9f0a7d4831");
  expect(service.requestsTo("POST /api/relay/api-keys")[0]!.body).toEqual({ name: "测试" });
  await userEvent.click(screen.getByRole("button", { name: "我已保存" }));
  expect(screen.queryByText("qoz-example-5b2e6c9f0a7d4831")).toBeNull();

  service.answer("DELETE /api/relay/api-keys/k1", refusal(409, "in_use", "密钥正在使用，请稍后再删"));
  await userEvent.click(screen.getByRole("button", { name: "删除“公司服务器”" }));
  await userEvent.click(screen.getByRole("button", { name: "删除" }));
  expect((await screen.findByRole("alert")).textContent).toBe("密钥正在使用，请稍后再删");

  service.answer("DELETE /api/relay/api-keys/k1", {});
  await userEvent.click(screen.getByRole("button", { name: "删除" }));
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
});
