import { cleanup, configure } from "@testing-library/react";
import { afterEach, beforeEach, expect } from "vitest";
import { texts } from "../src/i18n";
import { queries } from "../src/queries";
import { FakeBridge } from "./fakeBridge";
import { FakeService } from "./fakeService";

/** Replaces Korvel's native code in the running test. */
export let bridge: FakeBridge;
/** The fake account service behind `bridge`. */
export let service: FakeService;

window.matchMedia ??= (media) =>
  Object.assign(new EventTarget(), { media, matches: false, onchange: null }) as unknown as MediaQueryList;

window.ResizeObserver ??= class {
  observe() {}
  unobserve() {}
  disconnect() {}
};

// jsdom knows the dialog element, but not these methods.
HTMLDialogElement.prototype.showModal ??= function () {
  this.open = true;
};
HTMLDialogElement.prototype.close ??= function () {
  this.open = false;
};

// Long enough for a busy machine. Only failing tests take this long.
configure({ asyncUtilTimeout: 15_000 });

HTMLElement.prototype.showPopover ??= function () {
  if (!this.isConnected) throw new Error("Element is not connected");
};

Object.defineProperties(window.screen, { availWidth: { value: 1440 }, availHeight: { value: 900 } });

beforeEach(() => {
  localStorage.clear();
  queries.clear();
  bridge = new FakeBridge();
  service = new FakeService(bridge);
});

const topics = new Set(Object.keys(texts).map((key) => key.split(".")[0]!));

afterEach(() => {
  const addresses = /https?:[\x21-\x7e]+/g;
  const shown = document.body.textContent.replace(addresses, "").match(/[a-zA-Z]+(\.[a-zA-Z]\w*)+/g) ?? [];
  cleanup();
  expect([...bridge.faults, ...service.faults]).toEqual([]);
  expect(
    shown.filter((word) => topics.has(word.split(".")[0]!)),
    "texts that look like keys",
  ).toEqual([]);
});
