import { expect, test } from "vitest";
import type { P2pStatus, SessionLinkInfo } from "../../native/contract";
import { clock, headline, reachOf, reportText, type Situation } from "./rules";

const ready = { ok: true, reason: null, failureKind: null, remedy: null, codexPath: "/codex" };
const session: SessionLinkInfo = {
  peer: "0123456789abcdef",
  label: "Pixel",
  appVersion: "2.1",
  protocol: 3,
  connectedAtMs: 0,
  path: "direct",
  rttMs: 12,
  txBytes: 2_048,
  rxBytes: 512,
  lostPackets: 1,
  pathsOpen: 1,
};
const link: P2pStatus = {
  running: true,
  endpointId: "me",
  connectedCount: 1,
  authorizedCount: 1,
  grantsUsable: true,
  grantsStaleInMs: 3_600_000,
  profile: null,
  sessions: [session],
  addr: { id: "me" },
};
const phone = { id: "1", label: "Pixel", phoneDeviceId: "phone-1", lastSeenAt: null };
const waiting: Situation = {
  status: "running",
  error: null,
  connectedPhones: 0,
  activeRunners: 0,
  readiness: ready,
  service: "on",
  phone,
  projects: [{ id: "p", name: "p", path: "/p" }],
  link,
};

test.each<[Partial<Situation>, string]>([
  [{}, "ready"],
  [{ connectedPhones: 1 }, "connected"],
  [{ service: "off", status: "stopped" }, "service"],
  [{ status: "stopped", readiness: { ...ready, ok: false } }, "notReady"],
  [{ status: "stopped" }, "off"],
  [{ status: "error" }, "failed"],
  [{ phone: null }, "noPhone"],
  [{ link: { ...link, grantsUsable: false } }, "expired"],
  [{ projects: [] }, "noProject"],
])("with %j the first thing to know is '%s'", (change, expected) => {
  expect(reachOf({ ...waiting, ...change })).toBe(expected);
});

test.each([
  [null, false, "服务未开启"],
  [{ ...link, running: false }, true, "直连尚未启动"],
  [{ ...link, sessions: [] }, true, "待命中，此刻没有手机连着这台电脑"],
  [link, true, "直连 · Pixel"],
  [
    { ...link, sessions: [session, { ...session, path: "relay" as const }] },
    true,
    "2 台手机已连接（1 台经公共中继）",
  ],
])("headline %#", (status, serviceOn, expected) => {
  expect(headline(status, serviceOn)).toBe(expected);
});

test("the time that a code has left", () => {
  expect([75_000, 59_001, 0, -5].map(clock)).toEqual(["1:15", "1:00", "0:00", "0:00"]);
});

test("the report for support", () => {
  const at = new Date(2026, 0, 12, 14, 5, 6).getTime();
  const text = reportText(
    {
      version: "0.41.50",
      headline: "直连 · Pixel",
      link,
      store: null,
      sections: [{ title: "运行状态", facts: [{ label: "Zelvo", value: "待命中" }] }],
      entries: [{ id: 1, ts: at, kind: "error", text: "断了", detail: "a\n  b" }],
    },
    120_000,
  );
  expect(text.split("\n").slice(2).join("\n")).toMatch(
    [
      /^生成时间: .*\n应用版本: 0.41.50\n当前状态: 直连 · Pixel\n\n\[运行状态\]\nZelvo: 待命中\n\n/,
      /\[当前连接 1\]\n1\) Pixel（01234567…）\n   路径: 直连 · 延迟 12ms · 已连接 2 分钟\n/,
      /   手机端: v2.1 · 协议 3\n   流量: 收 512 B \/ 发 2.0 KB · 丢包 1 · 路径 1 条\n\n/,
      /\[本机数据\]\n未读到\n\n\[连接日志 1 条\]\n—— 2026\/1\/12 ——\n14:05:06 \[错误\] 断了\n {13}↳ a b\n\n/,
      /\[本机拨号地址\]\n{"id":"me"}$/,
    ].reduce((all, part) => new RegExp(all.source + part.source)),
  );
});
