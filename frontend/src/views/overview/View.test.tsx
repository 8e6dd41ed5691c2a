import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { bridge } from "../../../test/setup";
import { Overview } from "./View";

test("a failed read says why and can be tried again", async () => {
  let ready = false;
  bridge.answer("network_route_is_dev", () => {
    if (!ready) throw "无法读取线路";
    return true;
  });
  render(
    <QueryClientProvider client={new QueryClient({ defaultOptions: { queries: { retry: false } } })}>
      <Overview />
    </QueryClientProvider>,
  );
  expect((await screen.findByRole("alert")).textContent).toContain("无法读取线路");

  ready = true;
  await userEvent.click(screen.getByRole("button", { name: "重试" }));
  expect(await screen.findByText("开发环境")).toBeTruthy();
});
