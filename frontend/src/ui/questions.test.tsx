import { act, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { show } from "../../test/show";
import { ActionDialog } from "./ActionDialog";
import { TextField } from "./fields";
import { ask, tell } from "./questions";

test("a screen reader reads out what is asked, and why", async () => {
  show(null);
  act(() => void ask({ title: "删除 3 个会话？", text: "它们不能恢复。", yes: "删除" }));
  await screen.findByRole("dialog", { name: "删除 3 个会话？", description: "它们不能恢复。" });
  expect(screen.queryByRole("form")).toBeNull();
});

test("a key that was meant for the page answers nothing that came by itself", async () => {
  show(null);
  act(() => void tell({ title: "手机任务的记录受损" }));
  await screen.findByRole("dialog");
  await userEvent.keyboard("{Enter} ");
  await userEvent.click(screen.getByRole("button", { name: "知道了" }));
  expect(screen.queryByRole("dialog")).toBeNull();
});

test("nor does a key that was meant for the question in whose place it came", async () => {
  show(null);
  act(() => void ask({ title: "移除手机？", yes: "移除" }));
  act(() => void ask({ title: "关闭服务？", yes: "关闭服务", opensByItself: true }));
  await userEvent.keyboard("{Enter} ");
  screen.getByRole("dialog", { name: "关闭服务？" });
  await userEvent.click(screen.getByRole("button", { name: "关闭服务" }));
});

test("of a form it reads out what stands before the fields", () => {
  show(
    <ActionDialog title="手机号" action="下一步" onAction={() => {}} onCancel={() => {}}>
      <p>先验证现在的手机号。</p>
      <TextField label="验证码" value="" onChange={() => {}} />
    </ActionDialog>,
  );
  screen.getByRole("dialog", { description: "先验证现在的手机号。" });
});
