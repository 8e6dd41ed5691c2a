import { dayAndTime, size } from "../../format";
import { type PlainText, t } from "../../i18n";
import type { DiagnosticReport, P2pStatus, SessionLinkInfo } from "../../native/contract";
import type { LogEntry } from "../../zelvo/log";
import { type Project, scratchId } from "../../zelvo/projects";
import type { StandbyState } from "../../zelvo/standby";

export interface Pairing {
  id: string;
  label: string | null;
  phoneDeviceId: string;
  lastSeenAt: string | number | null;
}

/** Everything that decides whether the user's phone can reach this computer. */
export interface Situation extends StandbyState {
  /** Whether Korvel's service is on. Phones can use Codex only while it is. */
  service: "on" | "changing" | "off";
  /** Null if there is no phone, undefined while that isn't known. */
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

/**
 * Returns the first problem that keeps phones from reaching this computer. If there is none, returns whether
 * a phone is connected.
 */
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

/** Formats a duration as "1:15". */
export function clock(leftMs: number): string {
  const seconds = Math.max(0, Math.ceil(leftMs / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

export const shortId = (id: string, length: number) => (id.length > length ? `${id.slice(0, length)}…` : id);

export const nameOf = (phone: Pairing) => phone.label?.trim() || shortId(phone.phoneDeviceId, 12);

// ---- Diagnostics

interface Fact {
  label: string;
  value: string;
  tone?: "warn" | "danger";
}
interface Section {
  title: string;
  facts: Fact[];
}

/** Returns one line about how phones are connected. */
export function headline(link: P2pStatus | null, serviceOn: boolean): string {
  if (!link?.running) return t(serviceOn ? "remote.link.notStarted" : "remote.link.serviceOff");
  const { sessions } = link;
  if (sessions.length === 0) return t("remote.link.waiting");
  if (sessions.length === 1) {
    const { path, label } = sessions[0]!;
    return `${t(`remote.path.${path}`)} · ${label || t("remote.session.phone")}`;
  }
  const relayed = sessions.filter(({ path }) => path !== "direct").length;
  const connected = t("remote.reach.connected", { n: sessions.length });
  return relayed ? connected + t("remote.link.relayed", { n: relayed }) : connected;
}

const bytes = (value: number | null | undefined) => (value == null ? "—" : size(value));

function ageText(connectedAtMs: number, now: number): string {
  const minutes = Math.floor((now - connectedAtMs) / 60_000);
  if (minutes < 1) return t("remote.session.justNow");
  if (minutes < 60) return t("remote.session.minutes", { minutes });
  return t("remote.session.hours", { hours: Math.floor(minutes / 60), minutes: minutes % 60 });
}

/** Returns the texts about a connected phone. */
export function sessionTexts(session: SessionLinkInfo, now = Date.now()) {
  const { appVersion, protocol, rttMs } = session;
  const versions = [appVersion && `v${appVersion}`, protocol && t("remote.session.protocol", { protocol })]
    .filter(Boolean)
    .join(" · ");
  return {
    name: session.label || t("remote.session.phone"),
    peer: shortId(session.peer, 8),
    path: t(`remote.path.${session.path}`),
    latency: rttMs === null ? "—" : `${rttMs}ms`,
    age: ageText(session.connectedAtMs, now),
    versions: versions || t("remote.session.noVersion"),
    traffic: t("remote.session.traffic", {
      received: bytes(session.rxBytes),
      sent: bytes(session.txBytes),
      lost: session.lostPackets,
      paths: session.pathsOpen,
    }),
  };
}

const hourMs = 3_600_000;

function grantFact({ authorizedCount, grantsUsable, grantsStaleInMs }: P2pStatus): Fact {
  const label = t("remote.facts.grants");
  const n = authorizedCount;
  if (!grantsUsable) return { label, value: t("remote.facts.grants.expired", { n }), tone: "danger" };
  if (n === 0) return { label, value: t("remote.facts.grants.none"), tone: "warn" };
  const usable = t("remote.facts.grants.usable", { n });
  if (grantsStaleInMs === null) return { label, value: usable };
  const hours = (grantsStaleInMs / hourMs).toFixed(1);
  return { label, value: usable + t("remote.facts.grants.left", { hours }) };
}

function linkFacts(link: P2pStatus | null): Fact[] {
  if (!link?.running)
    return [
      {
        label: t("remote.facts.link"),
        value: t(link ? "remote.facts.link.off" : "remote.facts.link.unknown"),
      },
    ];
  const { profile } = link;
  const works = (ok: boolean) => t(ok ? "remote.facts.works" : "remote.facts.worksNot");
  const facts = [{ label: t("remote.facts.id"), value: shortId(link.endpointId ?? "", 12) }, grantFact(link)];
  if (!profile) return facts;
  const varies = profile.mapping_varies;
  const relay = profile.preferred_relay;
  const latency = profile.relay_latency_ms;
  return [
    ...facts,
    { label: "UDP", value: `IPv4 ${works(profile.udp_v4)} · IPv6 ${works(profile.udp_v6)}` },
    {
      label: t("remote.facts.nat"),
      value: t(
        varies === null
          ? "remote.facts.nat.unknown"
          : varies
            ? "remote.facts.nat.symmetric"
            : "remote.facts.nat.other",
      ),
    },
    { label: t("remote.facts.v6"), value: t(profile.has_global_v6 ? "remote.facts.yes" : "remote.facts.no") },
    {
      label: t("remote.facts.relay"),
      value:
        (relay && URL.canParse(relay) ? new URL(relay).host : t("remote.facts.relay.none")) +
        (latency === null ? "" : ` · ${latency}ms`),
    },
  ];
}

/**
 * Returns the facts that support may need when a phone can't connect. `state` says in words what Zelvo, the
 * part of Korvel that works with phones, is doing.
 */
export function sections(now: Situation, state: string): Section[] {
  const { readiness, phone, activeRunners } = now;
  const ready = t(
    !readiness ? "remote.facts.unchecked" : readiness.ok ? "remote.facts.ready" : "remote.facts.notReady",
  );
  return [
    {
      title: t("remote.facts.state"),
      facts: [
        { label: "Zelvo", value: state },
        { label: t("remote.facts.service"), value: t(`remote.facts.service.${now.service}`) },
        {
          label: t("remote.facts.codex"),
          value: readiness?.reason ?? ready,
          tone: readiness && !readiness.ok ? "warn" : undefined,
        },
        { label: t("remote.facts.tasks"), value: String(activeRunners) },
      ],
    },
    {
      title: t("remote.phone"),
      facts: phone
        ? [
            { label: t("remote.facts.name"), value: phone.label?.trim() || t("remote.facts.name.none") },
            { label: t("remote.facts.phoneId"), value: shortId(phone.phoneDeviceId, 12) },
            {
              label: t("remote.facts.last"),
              value: phone.lastSeenAt ? dayAndTime(phone.lastSeenAt) : t("remote.phone.never"),
            },
          ]
        : [{ label: t("remote.facts.bound"), value: t("remote.phone.none") }],
    },
    { title: t("remote.facts.direct"), facts: linkFacts(now.link) },
  ];
}

// ---- The report for support

// Create these only once, because creating a formatter is slow and the log has hundreds of entries.
const time = new Intl.DateTimeFormat("zh-CN", { timeStyle: "medium", hour12: false });
const date = new Intl.DateTimeFormat("zh-CN");

export const timeText = (at: number) => time.format(at);
export const dateOf = (at: number) => date.format(at);

/** Returns the details of a log entry as one line of limited length. */
export function detailText(detail: string): string {
  const line = detail.replace(/\s+/g, " ").trim();
  return line.length > 320 ? `${line.slice(0, 320)}…` : line;
}

/**
 * Returns all log entries, the oldest first. `problems` has errors that may be too old for `activity`, which
 * has only the latest entries.
 */
export function allEntries(activity: readonly LogEntry[], problems: readonly LogEntry[]): LogEntry[] {
  const known = new Map([...problems, ...activity].map((entry) => [entry.id, entry]));
  return [...known.values()].sort((a, b) => a.id - b.id);
}

const counts = (states: Record<string, number>) =>
  Object.entries(states)
    .filter(([, count]) => count > 0)
    .map(([state, count]) => `${state}=${count}`)
    .join(" ") || t("remote.facts.no");

const storeText = (store: DiagnosticReport | null) =>
  store
    ? t("remote.report.store", {
        version: store.schemaVersion,
        integrity: store.integrity,
        database: bytes(store.databaseBytes),
        wal: bytes(store.walBytes),
        threads: store.threadCount,
        approvals: store.pendingApprovals,
        blocked: store.blockedQueues,
        operations: counts(store.operationStates),
        ownership: counts(store.ownershipStates),
        notifications: counts(store.notificationStates),
      })
    : t("remote.report.noStore");

function logText(entries: LogEntry[]): string {
  const lines = entries.flatMap(({ ts, kind, text, detail }, index) => {
    const previous = entries[index - 1];
    return [
      ...(previous && dateOf(previous.ts) === dateOf(ts) ? [] : [`—— ${dateOf(ts)} ——`]),
      `${timeText(ts)} [${t(`remote.log.${kind}`)}] ${text}`,
      ...(detail ? [`${" ".repeat(13)}↳ ${detailText(detail)}`] : []),
    ];
  });
  return lines.join("\n") || t("remote.log.none");
}

interface Report {
  version: string;
  headline: string;
  sections: Section[];
  link: P2pStatus | null;
  store: DiagnosticReport | null;
  entries: LogEntry[];
}

/** Returns the report that the user copies for support. */
export function reportText({ link, store, entries, ...report }: Report, now = Date.now()): string {
  const sessions = (link?.sessions ?? []).map((session, index) =>
    t("remote.report.session", { index: index + 1, ...sessionTexts(session, now) }),
  );
  const text = t("remote.report", {
    time: new Date(now).toLocaleString("zh-CN", { hour12: false }),
    ...report,
    sections: report.sections
      .map(({ title, facts }) =>
        [`[${title}]`, ...facts.map(({ label, value }) => `${label}: ${value}`)].join("\n"),
      )
      .join("\n\n"),
    sessionCount: sessions.length,
    sessions: sessions.join("\n") || t("remote.report.noSession"),
    store: storeText(store),
    entryCount: entries.length,
    entries: logText(entries),
  });
  return link?.addr ? text + t("remote.report.address", { address: JSON.stringify(link.addr) }) : text;
}

/** Returns the folders in which phones may let Codex work, but which Codex doesn't list as projects. */
export const otherFolders = (allowed: readonly Project[], local: readonly { path: string }[]) =>
  allowed.filter(({ id, path }) => id !== scratchId && !local.some((project) => project.path === path));
