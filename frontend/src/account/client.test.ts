import { beforeEach, expect, test } from "vitest";
import { refusal } from "../../test/fakeService";
import { bridge, service } from "../../test/setup";
import { refusedToken, session } from "../session/session";
import { request } from "./client";
import { outage } from "./outage";
import { report } from "./reporter";

const user = { id: "u1", phone: "13800138000" };
const backup = {
  origin: "https://relay-2.korvel-service.example",
  origins: [],
  preferences: null,
  catalog: null,
  manualId: null,
};
const route = { origin: "https://relay.korvel-service.example", revision: 3 };
let revision = 10;

beforeEach(() => {
  session.set({ phase: "signedIn", current: { token: "now", user } });
  refusedToken.set(null);
});

test.each([
  { method: "GET", cause: "timeout", other: true, sent: 2, answered: true },
  { method: "POST", cause: "timeout", other: true, sent: 1, answered: false },
  { method: "POST", cause: "connect", other: true, sent: 2, answered: true },
  { method: "GET", cause: "connect", other: false, sent: 1, answered: false },
])("a $method that fails by $cause is sent $sent times", async ({ method, cause, other, sent, answered }) => {
  const origins: string[] = [];
  bridge.answer("desktop_route_fetch", ({ url }) => {
    if (url.endsWith("/api/log/client")) return { status: 204, headers: {}, body: "" };
    origins.push(new URL(url).origin);
    if (origins.length === 1) throw JSON.stringify({ cause, route });
    return { status: 200, headers: {}, body: `{"ok":true}` };
  });
  bridge.answer("failover_network_route", () => (other ? { ...backup, revision: ++revision } : null));

  const answer = request(method, "/api/status");
  if (answered) expect(await answer).toEqual({ ok: true });
  else await expect(answer).rejects.toThrow("连不上 Korvel 服务");
  expect(origins).toHaveLength(sent);
  if (sent === 2) expect(origins[1]).toBe(backup.origin);
  expect(bridge.callsOf("failover_network_route")).toEqual([{ failed: route }]);
});

test("a request that alone gets no answer is no outage", async () => {
  outage.set(false);
  bridge.answer("desktop_route_fetch", async (outgoing) => {
    if (!outgoing.url.endsWith("/api/distributor")) return service.handle(outgoing);
    await request("GET", "/api/status");
    throw JSON.stringify({ cause: "timeout", route });
  });
  service.answer("GET /api/status", {});
  bridge.answer("failover_network_route", () => ({ ...backup, revision: ++revision }));
  await expect(request("GET", "/api/distributor")).rejects.toMatchObject({ shownCentrally: false });
  expect(outage.get()).toBe(false);
});

test.each([
  { status: 401, code: "unauthorized", token: "now", out: true },
  { status: 401, code: "session_superseded", token: "now", out: true },
  { status: 401, code: "session_superseded", token: "older", out: false },
  { status: 401, code: "wrong_password", token: "now", out: false },
  { status: 403, code: "device_mismatch", token: "now", out: true },
  { status: 403, code: "unauthorized", token: "now", out: false },
])("$status $code to the token '$token' ends the session: $out", async ({ status, code, token, out }) => {
  service.answer("GET /api/announcements", refusal(status, code, "请重新登录"));
  await expect(request("GET", "/api/announcements", { as: { token } })).rejects.toMatchObject({
    name: "ApiError",
    message: "请重新登录",
    kind: "business",
    code,
    status,
  });
  expect(refusedToken.get()).toBe(out ? token : null);
  expect(service.requests[0]!.headers).toMatchObject({
    authorization: `Bearer ${token}`,
    "x-workspace-id": "personal",
  });
});

test("a failure of the service itself shows no text of its own", async () => {
  service.answer("GET /api/status", refusal(502, "upstream", "nginx: bad gateway"));
  await expect(request("GET", "/api/status", { as: "nobody" })).rejects.toThrow("服务暂时不可用，请稍后再试");
  expect(service.requests[0]!.headers).not.toHaveProperty("authorization");
});

test.each([
  [[]],
  [{ balance: null, teams: [] }],
  [{ balance: { amountFen: "5" }, teams: [] }],
  [{ balance: { amountFen: 5 }, teams: {} }],
  [{ balance: { amountFen: 5 }, teams: [{ id: "t1" }, null] }],
  [{ balance: { amountFen: 5 }, teams: [{ id: "t1", seats: "two" }] }],
])("%j is no answer for a page that needs a balance and teams", async (answer) => {
  service.answer("GET /api/account/overview", answer);
  const needs = { balance: { amountFen: 0 }, teams: [{ id: "", "seats?": 0 }] };
  const asked = request("GET", "/api/account/overview", { needs });
  await expect(asked).rejects.toMatchObject({ name: "ApiError", kind: "parse" });
});

test("reports hold no secrets, and equal ones go out once", () => {
  const text = `qoz-a1_b qozlocal-9f kvr_a-b sk-live-9 {"token":"t\\"x","name":"n","api_key": "k"} Authorization: Bearer ey.J9`;
  const clean = `qoz-*** qoz-*** kvr_*** sk-*** {"token":"***","name":"n","api_key": "***"} Authorization: Bearer ***`;
  report({ kind: "runtime", message: text, detail: text });
  report({ kind: "runtime", message: text });
  report({ kind: "runtime", message: "写入失败" });
  expect(service.reports).toMatchObject([{ message: clean, detail: clean }, { message: "写入失败" }]);
});
