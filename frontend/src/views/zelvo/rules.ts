import { dayAndTime, size } from "../../format";
import type { PlainText } from "../../i18n";
import type { DiagnosticReport, P2pStatus, SessionLinkInfo } from "../../native/contract";
import type { LogEntry, LogKind } from "../../zelvo/log";
import { type Project, scratchId } from "../../zelvo/projects";
import type { StandbyState } from "../../zelvo/standby";

export interface Pairing {
  id: string;
  label: string | null;
  phoneDeviceId: string;
  lastSeenAt: string | number | null;
}

/** What the answer to "can my phone reach this computer?" depends on. */
export interface Situation extends StandbyState {
  /** The service, which pays for what Codex does. */
  service: "on" | "changing" | "off";
  /** Undefined while it is not known. */
  phone: Pairing | null | undefined;
  projects: readonly Project[];
  link: P2pStatus | null;
}

export type Reach =
  | "connected"
  | "ready"
  | "off"
  | "service"
  | "notReady"
  | "failed"
  | "starting"
  | "checking"
  | "noPhone"
  | "noProject"
  | "expired";

/** The first thing in the way, or how well it goes. */
export function reachOf(now: Situation): Reach {
  const { status, readiness, link } = now;
  if (now.service !== "on") return now.service === "changing" ? "starting" : "service";
  if (status === "starting") return "starting";
  if (status !== "running") {
    if (!readiness) return "checking";
    if (!readiness.ok) return "notReady";
    return status === "error" ? "failed" : "off";
  }
  if (now.phone === null) return "noPhone";
  if (link && !link.grantsUsable) return "expired";
  if (now.projects.length === 0) return "noProject";
  return now.connectedPhones > 0 ? "connected" : "ready";
}

export function stateText({ service, readiness, status, activeRunners }: Situation): PlainText {
  if (service !== "on")
    return service === "changing" ? "remote.state.serviceStarting" : "remote.state.serviceOff";
  if (!readiness) return "remote.state.checking";
  if (!readiness.ok) return "remote.state.notReady";
  if (status === "running") return activeRunners > 0 ? "remote.state.busy" : "remote.state.waiting";
  return status === "starting"
    ? "remote.state.starting"
    : status === "error"
      ? "remote.state.error"
      : "remote.state.stopped";
}

/** "1:15" */
export function clock(leftMs: number): string {
  const seconds = Math.max(0, Math.ceil(leftMs / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

export const shortId = (id: string, length: number) => (id.length > length ? `${id.slice(0, length)}…` : id);

export const nameOf = (phone: Pairing) => phone.label?.trim() || shortId(phone.phoneDeviceId, 12);

// ---- Diagnostics

export interface Fact {
  label: string;
  value: string;
  tone?: "warn" | "danger";
}
export interface Section {
  title: string;
  facts: Fact[];
}

const paths = { direct: "直连", relay: "经公共中继", unknown: "尚未确定" };

/** How phones are connected, in one line. */
export function headline(link: P2pStatus | null, serviceOn: boolean): string {
  if (!link?.running) return serviceOn ? "直连尚未启动" : "服务未开启";
  const { sessions } = link;
  if (sessions.length === 0) return "待命中，此刻没有手机连着这台电脑";
  if (sessions.length === 1) return `${paths[sessions[0]!.path]} · ${sessions[0]!.label || "手机"}`;
  const relayed = sessions.filter(({ path }) => path !== "direct").length;
  return `${sessions.length} 台手机已连接${relayed ? `（${relayed} 台经公共中继）` : ""}`;
}

const bytes = (value: number | null | undefined) => (value == null ? "—" : size(value));

function ageText(connectedAtMs: number, now: number): string {
  const minutes = Math.floor((now - connectedAtMs) / 60_000);
  if (minutes < 1) return "刚刚连接";
  if (minutes < 60) return `已连接 ${minutes} 分钟`;
  return `已连接 ${Math.floor(minutes / 60)} 小时 ${minutes % 60} 分钟`;
}

/** One connected phone, in words. */
export function sessionTexts(session: SessionLinkInfo, now = Date.now()) {
  const { appVersion, protocol, rttMs } = session;
  const versions = [appVersion && `v${appVersion}`, protocol && `协议 ${protocol}`]
    .filter(Boolean)
    .join(" · ");
  return {
    name: session.label || "手机",
    peer: shortId(session.peer, 8),
    path: paths[session.path],
    latency: rttMs === null ? "—" : `${rttMs}ms`,
    age: ageText(session.connectedAtMs, now),
    client: `手机端 ${versions || "版本未知"}`,
    traffic:
      `收 ${bytes(session.rxBytes)} / 发 ${bytes(session.txBytes)}` +
      ` · 丢包 ${session.lostPackets} · 路径 ${session.pathsOpen} 条`,
  };
}

const hourMs = 3_600_000;

function grantFact({ authorizedCount, grantsUsable, grantsStaleInMs }: P2pStatus): Fact {
  const label = "授权名单";
  if (!grantsUsable) return { label, value: `${authorizedCount} 台 · 已失效，手机会被拒绝`, tone: "danger" };
  if (authorizedCount === 0) return { label, value: "0 台 · 尚未同步到任何手机", tone: "warn" };
  const left = grantsStaleInMs === null ? "" : ` · ${(grantsStaleInMs / hourMs).toFixed(1)} 小时后失效`;
  return { label, value: `${authorizedCount} 台 · 可用${left}` };
}

function linkFacts(link: P2pStatus | null): Fact[] {
  if (!link) return [{ label: "直连服务", value: "暂时读不到本机直连状态" }];
  if (!link.running) return [{ label: "直连服务", value: "未启动" }];
  const { profile } = link;
  const works = (ok: boolean) => (ok ? "通" : "不通");
  const facts = [{ label: "本机标识", value: shortId(link.endpointId ?? "", 12) }, grantFact(link)];
  if (!profile) return facts;
  const varies = profile.mapping_varies;
  const relay = profile.preferred_relay;
  const latency = profile.relay_latency_ms;
  return [
    ...facts,
    { label: "UDP", value: `IPv4 ${works(profile.udp_v4)} · IPv6 ${works(profile.udp_v6)}` },
    {
      label: "NAT 类型",
      value: varies === null ? "未探测到" : varies ? "对称型（难以建立直连）" : "非对称型（可建立直连）",
    },
    { label: "公网 IPv6", value: profile.has_global_v6 ? "有" : "无" },
    {
      label: "公共中继",
      value:
        (relay && URL.canParse(relay) ? new URL(relay).host : "未选定") +
        (latency === null ? "" : ` · ${latency}ms`),
    },
  ];
}

/** All that support may ask for. `state` is the text of the standby's state. */
export function sections(now: Situation, state: string): Section[] {
  const { readiness, phone, activeRunners } = now;
  const ready = readiness ? (readiness.ok ? "就绪" : (readiness.reason ?? "未就绪")) : "未检测";
  const service = { on: "已开启", changing: "已开启（正在启动）", off: "未开启" }[now.service];
  return [
    {
      title: "运行状态",
      facts: [
        { label: "Zelvo", value: state },
        { label: "本机服务", value: service },
        { label: "本机运行环境", value: ready, tone: readiness && !readiness.ok ? "warn" : undefined },
        { label: "执行中任务", value: String(activeRunners) },
      ],
    },
    {
      title: "绑定的手机",
      facts: phone
        ? [
            { label: "设备名", value: phone.label?.trim() || "未命名" },
            { label: "设备标识", value: shortId(phone.phoneDeviceId, 12) },
            { label: "最近连接", value: phone.lastSeenAt ? dayAndTime(phone.lastSeenAt) : "尚未连接" },
          ]
        : [{ label: "绑定状态", value: "尚未绑定手机" }],
    },
    { title: "本机直连", facts: linkFacts(now.link) },
  ];
}

// ---- The report for support

const kindNames: Record<LogKind, string> = {
  ...{ connect: "连接", disconnect: "断开", task: "任务", progress: "进度", done: "完成" },
  ...{ approve: "授权", deny: "拒绝", error: "错误", info: "信息" },
};

// Made once: the log has hundreds of entries, and each would make its own.
const time = new Intl.DateTimeFormat("zh-CN", { timeStyle: "medium", hour12: false });
const date = new Intl.DateTimeFormat("zh-CN");

export const timeText = (at: number) => time.format(at);
export const dateOf = (at: number) => date.format(at);

/** One line, not too long. */
export function detailText(detail: string): string {
  const line = detail.replace(/\s+/g, " ").trim();
  return line.length > 320 ? `${line.slice(0, 320)}…` : line;
}

/** Problems stay after other entries have gone. */
export function allEntries(activity: readonly LogEntry[], problems: readonly LogEntry[]): LogEntry[] {
  const known = new Map([...problems, ...activity].map((entry) => [entry.id, entry]));
  return [...known.values()].sort((a, b) => a.id - b.id);
}

const counts = (states: Record<string, number>) =>
  Object.entries(states)
    .filter(([, count]) => count > 0)
    .map(([state, count]) => `${state}=${count}`)
    .join(" ") || "无";

const storeLines = (store: DiagnosticReport | null) =>
  store
    ? [
        `库版本: ${store.schemaVersion} · 完整性: ${store.integrity}`,
        `占用: 主库 ${bytes(store.databaseBytes)} · WAL ${bytes(store.walBytes)}`,
        `会话数: ${store.threadCount} · 待确认: ${store.pendingApprovals} · 被挡住的队列: ${store.blockedQueues}`,
        `任务状态: ${counts(store.operationStates)}`,
        `会话归属: ${counts(store.ownershipStates)}`,
        `推送状态: ${counts(store.notificationStates)}`,
      ]
    : ["未读到"];

function logLines(entries: LogEntry[]): string[] {
  if (entries.length === 0) return ["暂无记录"];
  return entries.flatMap(({ ts, kind, text, detail }, index) => {
    const previous = entries[index - 1];
    return [
      ...(previous && dateOf(previous.ts) === dateOf(ts) ? [] : [`—— ${dateOf(ts)} ——`]),
      `${timeText(ts)} [${kindNames[kind]}] ${text}`,
      ...(detail ? [`${" ".repeat(13)}↳ ${detailText(detail)}`] : []),
    ];
  });
}

interface Report {
  version: string;
  headline: string;
  sections: Section[];
  link: P2pStatus | null;
  store: DiagnosticReport | null;
  entries: LogEntry[];
}

/** What the user copies for support. */
export function reportText({ link, store, entries, ...report }: Report, now = Date.now()): string {
  const sessions = (link?.sessions ?? []).map((session) => sessionTexts(session, now));
  return [
    "Zelvo 连接日志",
    "=".repeat(46),
    `生成时间: ${new Date(now).toLocaleString("zh-CN", { hour12: false })}`,
    `应用版本: ${report.version}`,
    `当前状态: ${report.headline}`,
    "",
    ...report.sections.flatMap(({ title, facts }) => [
      `[${title}]`,
      ...facts.map(({ label, value }) => `${label}: ${value}`),
      "",
    ]),
    `[当前连接 ${sessions.length}]`,
    ...(sessions.length
      ? sessions.flatMap(({ name, peer, path, latency, age, client, traffic }, index) => [
          `${index + 1}) ${name}（${peer}）`,
          `   路径: ${path} · 延迟 ${latency} · ${age}`,
          `   手机端: ${client.replace("手机端 ", "")}`,
          `   流量: ${traffic}`,
        ])
      : ["此刻没有手机连着这台电脑"]),
    "",
    "[本机数据]",
    ...storeLines(store),
    "",
    `[连接日志 ${entries.length} 条]`,
    ...logLines(entries),
    ...(link?.addr ? ["", "[本机拨号地址]", JSON.stringify(link.addr)] : []),
  ].join("\n");
}

/** Allowed folders that Codex does not list as projects. */
export const otherFolders = (allowed: readonly Project[], local: readonly { path: string }[]) =>
  allowed.filter(({ id, path }) => id !== scratchId && !local.some((project) => project.path === path));
