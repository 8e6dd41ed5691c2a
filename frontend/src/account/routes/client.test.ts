import { beforeEach, expect, test, vi } from "vitest";
import { bridge } from "../../../test/setup";
import type { RouteCatalog, RouteState } from "../../native/contract";
import { routes } from "./client";
import { builtInCatalog, checkedCatalog, isPublicIpv4, median } from "./rules";

const catalog: RouteCatalog = {
  schemaVersion: 1,
  version: "7",
  routes: [
    { id: "a", name: "线路一", baseUrl: "https://a.korvel-service.example/v1", primary: true },
    { id: "b", name: "线路二", baseUrl: "https://b.korvel-service.example/v1/", primary: false },
  ],
};
const [a, b] = ["https://a.korvel-service.example", "https://b.korvel-service.example"] as const;

/** The state of the network routes, as the native side keeps it. */
let native: RouteState;
/** How many of the page's next attempts to change the routes fail because another change comes first. */
let conflictingChanges: number;

beforeEach(() => {
  native = { origin: null, origins: [], revision: 0, preferences: null, catalog: null, manualId: null };
  conflictingChanges = 0;
  bridge.answer("network_route_is_dev", () => false);
  bridge.answer("network_route_snapshot", () => native);
  bridge.answer("fetch_relay_route_catalog", ({ source }) => {
    if (source === "oss") throw "暂时无法读取线路清单";
    return catalog;
  });
  bridge.answer("configure_network_route", ({ origin, preferences, expectedRevision }) => {
    if (conflictingChanges > 0) {
      conflictingChanges--;
      native = { ...native, revision: native.revision + 1 };
    }
    if (expectedRevision !== native.revision) return { status: "superseded", state: native };
    const origins = [...preferences.catalog.routes, ...preferences.custom].map(
      (route) => new URL(route.baseUrl).origin,
    );
    const { catalog, manualId } = preferences;
    native = { origin, origins, revision: native.revision + 1, preferences, catalog, manualId };
    bridge.emit("desktop-network-route-changed", native);
    return { status: "applied", state: native };
  });
});

test("the first start takes over what older versions stored", async () => {
  const customRoute = { id: "custom:1", name: "自建", baseUrl: "https://own.example.org/v1", primary: false };
  const withoutPrefix = { id: "own", name: "没有前缀", baseUrl: "https://x.example.org/v1" };
  localStorage.setItem("korvel.networkRoutes.custom", JSON.stringify([customRoute, withoutPrefix]));
  localStorage.setItem("korvel.selectedRelayRoute", "b");
  await routes.start();
  expect(native.preferences).toEqual({ catalog, custom: [customRoute], manualId: null });
  expect(routes.origin()).toBe(b);
});

test("a start that is overtaken tries again, and gives up after the fourth time", async () => {
  conflictingChanges = 3;
  await routes.start();
  expect(native.preferences?.catalog).toEqual(catalog);

  conflictingChanges = 4;
  await expect(routes.start()).rejects.toThrow("线路清单提交持续被并发切线顶掉");
});

test("the user's own routes", async () => {
  await routes.start();
  const refused = [
    ["", "https://own.example.org", "请输入不超过 40 字的线路名称"],
    ["自建", "http://own.example.org", "请输入完整的 HTTPS 线路地址"],
    ["自建", "https://own.example.org/v2", "请输入完整的 HTTPS 线路地址"],
    ["自建", "https://me:pw@own.example.org", "请输入完整的 HTTPS 线路地址"],
    ["自建", `${b}/v1`, "此线路地址已在清单中"],
  ] as const;
  for (const [name, address, problem] of refused)
    await expect(routes.addCustom(name, address)).rejects.toThrow(problem);

  await routes.addCustom(" 自建 ", "https://own.example.org/");
  const customRoute = native.preferences!.custom[0]!;
  expect(customRoute).toMatchObject({ name: "自建", baseUrl: "https://own.example.org/v1" });
  expect([native.origin, native.manualId]).toEqual(["https://own.example.org", customRoute.id]);
  // Switching to the user's route must not mark the previous route as failed.
  expect(routes.view.get().measurements).toEqual({});

  await routes.removeCustom(customRoute.id);
  expect([native.origin, native.manualId]).toEqual([a, null]);
  await expect(routes.removeCustom(customRoute.id)).rejects.toThrow("此自定义线路已不存在。");

  conflictingChanges = 1;
  await expect(routes.choose("b")).rejects.toThrow("线路状态已更新，请重试此次操作。");
});

test("a measurement moves to the fastest route, unless the routes changed meanwhile", async () => {
  await routes.start();
  const heard = vi.fn();
  window.addEventListener("korvel:api-endpoint-changed", (event) => heard((event as CustomEvent).detail));
  bridge.answer("choose_network_route", ({ samples }) => ({ id: "", origin: samples[0]!.origin }));
  bridge.answer("desktop_route_fetch", ({ url, useActiveRoute }) => {
    expect(useActiveRoute).toBe(false);
    return url.startsWith(a)
      ? { status: 503, headers: {}, body: "" }
      : { status: 200, headers: {}, body: `{"ok":true}` };
  });
  await routes.measure();
  expect(native.origin).toBe(b);
  expect(routes.view.get().measurements[a]).toMatchObject({ ms: null, failure: "线路返回 503" });
  expect(heard).toHaveBeenLastCalledWith({
    kind: "backup",
    origin: b,
    reason: "measured",
    originChanged: true,
  });

  const before = bridge.callsOf("configure_network_route").length;
  const measured = routes.measure();
  native = { ...native, revision: native.revision + 1 };
  bridge.emit("desktop-network-route-changed", native);
  await measured;
  expect(bridge.callsOf("configure_network_route")).toHaveLength(before);

  bridge.emit("desktop-network-route-changed", { ...native, revision: 1, origin: a });
  expect(routes.origin()).toBe(b);
});

test("on a backup route the others are tried again every minute", async () => {
  vi.useFakeTimers();
  await routes.start();
  let answering: string[] = [b];
  bridge.answer("choose_network_route", ({ samples }) => ({ id: "", origin: samples.at(-1)!.origin }));
  bridge.answer("desktop_route_fetch", ({ url }) => ({
    status: answering.includes(new URL(url).origin) ? 200 : 503,
    headers: {},
    body: `{"ok":true}`,
  }));
  const afterMinutes = async (minutes: number) => {
    await vi.advanceTimersByTimeAsync(minutes * 60_000);
    return [native.origin, bridge.callsOf("choose_network_route").length];
  };
  expect(await afterMinutes(5)).toEqual([a, 0]);
  await routes.measure();
  expect(await afterMinutes(2)).toEqual([b, 3]);
  // When the main route answers again, it is used even though the backup is faster.
  answering = [a, b];
  expect(await afterMinutes(5)).toEqual([a, 3]);

  native = { ...native, origin: b, revision: native.revision + 1 };
  bridge.emit("desktop-network-route-changed", native);
  expect(await afterMinutes(5)).toEqual([a, 3]);
  vi.useRealTimers();
});

test.each([
  [{ ...catalog, schemaVersion: 2 }, "Invalid route catalog"],
  [{ ...catalog, routes: [] }, "Invalid route catalog"],
  [withRoute({ name: "" }), "Invalid route entry"],
  [withRoute({ baseUrl: "https://b.korvel-service.example/v1?x" }), "Invalid route address"],
  [withRoute({ baseUrl: "https://b.evil.example/v1" }), "Invalid route address"],
  [withRoute({ baseUrl: "https://evilkorvel-service.example/v1" }), "Invalid route address"],
  [withRoute({ baseUrl: "https://a.korvel-service.example/v1/" }), "Duplicate route"],
  [withRoute({ primary: true }), "Invalid primary route"],
])("a catalog is refused: %#", (value, problem) => {
  expect(() => checkedCatalog(value, false)).toThrow(problem);
});

function withRoute(change: object) {
  return { ...catalog, routes: [catalog.routes[0], { ...catalog.routes[1], ...change }] };
}

test("routes of development and of production don't mix", () => {
  expect(checkedCatalog(builtInCatalog(true), true)).toBeTruthy();
  expect(checkedCatalog(builtInCatalog(false), false)).toBeTruthy();
  expect(() => checkedCatalog(catalog, true)).toThrow(
    "Development catalog must contain development routes only",
  );
  expect(() => checkedCatalog(builtInCatalog(true), false)).toThrow("Invalid route address");
});

test("small rules", () => {
  expect(["8.8.8.8", "100.128.0.1"].map(isPublicIpv4)).toEqual([true, true]);
  expect(["10.0.0.1", "172.20.0.1", "169.254.1.1", "example.org"].some(isPublicIpv4)).toBe(false);
  expect([median([3, 1, 2]), median([4, 1, 3, 2]), median([])]).toEqual([2, 3, null]);
});
