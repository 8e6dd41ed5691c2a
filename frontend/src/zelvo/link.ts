import { request } from "../account/client";
import { call, on } from "../native";
import type { LinkEvent } from "../native/contract";
import { renewAfterRefusal } from "./grants";
import { log } from "./log";

export const shortPeer = (peer: string) => `${peer.slice(0, 8)}…`;

const ends: Record<string, string> = {
  closed: "手机已断开连接",
  read_error: "与手机的连接中断",
  write_error: "向手机发送消息失败",
  malformed: "手机发来的消息无法识别，连接已结束",
  handshake_failed: "手机没有完成连接",
};

const stages: Record<string, string> = {
  established: "直连已建立",
  upgraded: "连接已切换为直连",
  settled: "连接仍经公共中继",
  failed: "连接没有建立",
};

/** Writes down how phones come and go, until the returned function is called. */
export function followLink(onCount: (phones: number) => void): () => void {
  const listening = [
    on("p2p://connections", ({ count }) => onCount(count)),
    on("p2p://peer", ({ accepted, peer, reason }) => {
      const name = peer ? shortPeer(peer) : "";
      if (accepted) welcome(name);
      else refuse(name, reason);
    }),
    on("p2p://session", ({ peer, kind, detail }) => {
      const text = ends[kind];
      if (text) log("disconnect", `${text}（${shortPeer(peer)}）`, detail ?? undefined);
      else if (kind === "handshake") log("connect", `手机已就绪（${shortPeer(peer)}）`, detail ?? undefined);
    }),
    on("p2p://link", noteLink),
  ];
  return () => listening.forEach((stop) => stop());
}

function welcome(name: string) {
  log("connect", `手机已连接到这台电脑 ${name}`);
  const title = "手机已连接";
  const body = "它现在可以向这台电脑派发任务。";
  call("notify_local", { input: { kind: "phone_connected", title, body, dedupeKey: null } }).catch(() => {
    // Notifications may be switched off.
  });
}

function refuse(name: string, reason: string | null) {
  if (reason === "no_grants") {
    log("deny", `已拒绝连接 ${name}：授权名单尚未同步。`);
    void renewAfterRefusal().catch(() => {});
  } else if (reason === "not_authorized") log("deny", `已拒绝未授权手机 ${name}。`);
  else log("error", "设备连接失败，请检查网络后重试。");
}

function noteLink({ stage, rttMs, report }: LinkEvent) {
  const text = stages[stage];
  if (text) log(stage === "failed" ? "error" : "info", text, rttMs === null ? undefined : `延迟 ${rttMs} ms`);
  if (!report) return;
  request("POST", "/api/remote/p2p/telemetry", { body: report }).catch(() => {
    // Only helps to make links better.
  });
}
