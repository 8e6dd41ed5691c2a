import { beforeEach, expect, test, vi } from "vitest";
import { fillSamples } from "../../../test/samples";
import { bridge, service } from "../../../test/setup";
import { compareVersions, notesWorthReading } from "./rules";
import { checkForUpdate, installUpdate, updates } from "./updates";

const offer = { version: "0.42.0", notes: "更快的启动" };

beforeEach(() => {
  fillSamples(bridge, service);
  updates.set({ phase: "idle", offer: null, percent: 0, failure: null, required: false, version: "0.41.50" });
  bridge.answer("check_cached_update", () => ({ ...offer, ready: false }));
  bridge.answer("prepare_cached_update", () => {
    bridge.emit("desktop-update-download-progress", { version: offer.version, percent: 130 });
    return { ...offer, notes: `${offer.notes}\n`, ready: true };
  });
  bridge.answer("install_cached_update", () => ({
    installed: true,
    superseded: false,
    availableVersion: null,
  }));
  bridge.answerShell("process|restart", () => null);
});

test("versions in order", () => {
  const ordered = ["0.9.0", "0.41.50-beta.1", "0.41.50", "0.41.51", "1.0"];
  expect(ordered.toReversed().sort(compareVersions)).toEqual(ordered);
  expect(compareVersions("v1.2.0", "1.2")).toBe(0);
});

test("notes that only repeat the version are not worth reading", () => {
  expect(
    ["v0.42.0", " Korvel 0.42.0 ", "", "修复 0.42.0"].map((notes) =>
      notesWorthReading({ version: "", notes }),
    ),
  ).toEqual([null, null, null, "修复 0.42.0"]);
});

test("a service that no longer takes this version demands the update", async () => {
  service.answer("GET /api/app/policy", { minSupportedVersion: "0.41.51" });
  await checkForUpdate({ asked: true });
  expect(updates.get()).toMatchObject({ phase: "available", offer, required: true });
  expect(bridge.callsOf("set_tray_update")).toEqual([{ version: "0.42.0" }]);
});

test("a late word about old versions neither delays an update nor gets in its way", async () => {
  let answer = (_policy: object) => {};
  service.answer("GET /api/app/policy", () => new Promise((resolve) => (answer = resolve)));
  const checked = checkForUpdate({ asked: true });
  await vi.waitFor(() => expect(updates.get()).toMatchObject({ phase: "available", offer }));
  await installUpdate(offer);
  answer({ minSupportedVersion: "0.42.0" });
  await checked;
  expect(updates.get()).toMatchObject({ phase: "ready", required: false });
});

test("the confirmed release is installed, then the application starts anew", async () => {
  await installUpdate(offer);
  expect(updates.get()).toMatchObject({ phase: "ready", percent: 100 });
  expect(bridge.callsOf("install_cached_update")).toEqual([{ authToken: null, expectedVersion: "0.42.0" }]);
  expect(bridge.calls.at(-1)!.name).toBe("plugin:process|restart");
});

test("a release that changed meanwhile is not installed", async () => {
  bridge.answer("prepare_cached_update", () => ({ ...offer, version: "0.42.1", ready: true }));
  await installUpdate(offer);
  expect(updates.get()).toMatchObject({
    phase: "error",
    offer: { version: "0.42.1" },
    failure: "刚刚发布了新的版本，请重新确认更新内容。",
  });
  expect(bridge.callsOf("install_cached_update")).toEqual([]);
});
