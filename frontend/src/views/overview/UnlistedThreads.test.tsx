import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { fillSamples } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { show } from "../../../test/show";
import { place } from "../../navigation";
import { korvelService } from "../../service/control";
import { restoreSession } from "../../signin/lifecycle";
import Connection from "../connection/View";
import { UnlistedThreads } from "./UnlistedThreads";

test("threads that Codex doesn't list are told of until the user has seen where they are", async () => {
  fillSamples(bridge, service);
  await restoreSession();
  korvelService.reset();
  await korvelService.start();
  show(<UnlistedThreads />);
  await screen.findByText(/^你以前的 12 个对话都还在/);
  await userEvent.click(screen.getByRole("button", { name: "去接入" }));
  await waitFor(() => expect(place.get().view).toBe("connection"));
  show(<Connection target={null} />);
  await waitFor(() => expect(screen.queryByText(/^你以前的 12 个对话都还在/)).toBeNull());

  bridge.answer("codex_threads_left", () => 2);
  await korvelService.stop();
  await screen.findByText(/^还有 2 个对话没有回到 Codex 的列表/);
});
