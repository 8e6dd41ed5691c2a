import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { service } from "../../test/setup";
import { show } from "../../test/show";
import { RedeemDialog } from "./RedeemDialog";

test("a code is redeemed once the user has seen what this very code is worth", async () => {
  let answerNow = () => {};
  const typedOn = new Promise<void>((resolve) => (answerNow = resolve));
  service
    .answer("POST /api/billing/redeem/preview", async ({ body }: { body: { code: string } }) => {
      await typedOn;
      return { title: `${body.code.length} 天专业套餐` };
    })
    .answer("POST /api/billing/redeem", {});
  const close = vi.fn();
  show(<RedeemDialog onClose={close} />);
  const click = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));
  await userEvent.type(screen.getByRole("textbox"), "seven7");
  await click("查看内容");
  await userEvent.type(screen.getByRole("textbox"), "7");
  answerNow();
  await click("查看内容");
  await screen.findByText("7 天专业套餐");
  await userEvent.type(screen.getByRole("textbox"), "8");
  await click("查看内容");
  await screen.findByText("8 天专业套餐");
  await click("立即兑换");
  await vi.waitFor(() => expect(close).toHaveBeenCalled());
  expect(service.requestsTo("POST /api/billing/redeem").map(({ body }) => body)).toEqual([
    { code: "seven778" },
  ]);
});
