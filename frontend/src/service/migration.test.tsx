import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { fillSamples } from "../../test/samples";
import { bridge, service } from "../../test/setup";
import { show } from "../../test/show";
import { restoreSession } from "../signin/lifecycle";
import { korvelService } from "./control";
import { isOlderSetup, olderSetupNotice } from "./migration";
import { ServiceDialogs } from "./ServiceDialogs";

test.each([
  ["http://127.0.0.1:43127/v1", "snapshot", false],
  ["https://relay.korvel-service.example/v1", "none", true],
  ["https://api.example.org/v1", "legacy", true],
  ["https://api.example.org/v1", "none", false],
  [null, "snapshot", false],
] as const)("an address of %s with applied settings of kind %s", (baseUrl, source, older) => {
  expect(isOlderSetup({ baseUrl, managedStatus: { level: "ok", issues: [], source } })).toBe(older);
});

test("who comes from an older version learns once that Codex now needs Korvel", async () => {
  const codex = fillSamples(bridge, service);
  await restoreSession();
  codex.owner = "desktop";
  codex.baseUrl = "https://relay.korvel-service.example/v1";
  show(<ServiceDialogs />);
  korvelService.reset();
  await korvelService.start();
  await screen.findByRole("dialog", { name: "Codex 现在通过本地通道工作" });
  await userEvent.click(screen.getByRole("button", { name: "知道了" }));
  expect([olderSetupNotice.get(), screen.queryByRole("dialog")]).toEqual(["seen", null]);
});
