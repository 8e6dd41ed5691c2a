import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test } from "vitest";
import { refusal } from "../../test/fakeService";
import { fillSamples } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import { show } from "../../test/show";
import { restoreSession } from "../signin/lifecycle";
import { FallbackChannel, type FallbackState } from "./FallbackChannel";

let state: FallbackState;

beforeEach(async () => {
  fillSamples(bridge, service);
  state = { available: true, epoch: "e1", consented: false, model: "Model X" };
  service.answer("GET /api/gateway/fallback", () => state);
  service.answer("POST /api/gateway/fallback", ({ body }: { body: unknown }) => {
    const { accept, epoch } = body as { accept: boolean; epoch: string };
    if (epoch !== state.epoch) return { ...state, stale: true };
    return (state = { ...state, consented: accept });
  });
  await restoreSession();
  show(<FallbackChannel />);
  await screen.findByRole("dialog");
});

const click = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));

test("the channel is offered once for each outage, and can be had later", async () => {
  await click("暂不使用");
  await screen.findByText("ChatGPT 服务暂不可用 · 可启用免费应急通道继续工作");
  expect(screen.queryByRole("dialog")).toBeNull();
  await click("启用");
  await click("启用应急通道");
  await screen.findByText(/当前由应急通道 Model X 接管/);
  await click("停用");
  await screen.findByRole("button", { name: "启用" });

  state = { ...state, epoch: "e2" };
  window.dispatchEvent(new Event("focus"));
  await screen.findByRole("dialog");
  state = { ...state, available: false };
  window.dispatchEvent(new Event("focus"));
  await waitFor(() => expect(document.body.textContent).toBe(""));
});

test("a refusal that came too late is no answer to the present outage", async () => {
  state = { ...state, epoch: "e2" };
  await click("暂不使用");
  await waitFor(() => expect(service.requestsTo("POST /api/gateway/fallback")).toHaveLength(1));
  await click("暂不使用");
  expect(service.requestsTo("POST /api/gateway/fallback").map(({ body }) => body)).toEqual([
    { accept: false, epoch: "e1" },
    { accept: false, epoch: "e2" },
  ]);
});

test("a refusal puts the dialog away although the service doesn't answer", async () => {
  service.answer("POST /api/gateway/fallback", refusal(503));
  await userEvent.keyboard("{Escape}");
  await screen.findByRole("button", { name: "启用" });
  expect(screen.queryByRole("dialog")).toBeNull();
});

test("a look that began before the choice doesn't take it back", async () => {
  const before = { ...state };
  let answer = (_: FallbackState) => {};
  service.answer("GET /api/gateway/fallback", () => new Promise<FallbackState>((done) => (answer = done)));
  window.dispatchEvent(new Event("focus"));
  await waitFor(() => expect(service.requestsTo("GET /api/gateway/fallback")).toHaveLength(2));
  await click("启用应急通道");
  await screen.findByText(/当前由应急通道/);
  answer(before);
  await expect(screen.findByRole("dialog", {}, { timeout: 200 })).rejects.toThrow();
});
