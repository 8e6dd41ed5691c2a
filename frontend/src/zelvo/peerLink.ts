/** What the link to the phones can do and tells of. */

export interface AddrRecord {
  id: string;
  relays?: string[];
  direct?: string[];
}

export interface NetProfile {
  udp_v4: boolean;
  udp_v6: boolean;
  mapping_varies: boolean | null;
  has_global_v6: boolean;
  preferred_relay: string | null;
  relay_latency_ms: number | null;
}

export interface SessionLink {
  peer: string;
  label: string;
  appVersion: string;
  protocol: number;
  connectedAtMs: number;
  path: "direct" | "relay" | "unknown";
  rttMs: number | null;
  txBytes: number;
  rxBytes: number;
  lostPackets: number;
  pathsOpen: number;
}

export interface LinkStatus {
  running: boolean;
  endpointId: string | null;
  connectedCount: number;
  authorizedCount: number;
  grantsUsable: boolean;
  grantsStaleInMs: number | null;
  profile: NetProfile | null;
  sessions: SessionLink[];
  addr: AddrRecord | null;
}

/** One message between phone and desktop. */
export interface Envelope {
  v: number;
  id: string;
  type: string;
  requestId?: string | null;
  replyTo?: string | null;
  body: unknown;
}

export interface AuthorizedPhone {
  endpointId: string;
  label?: string | null;
}

export interface LinkEvent {
  peer: string | null;
  stage: string;
  path: string;
  connectMs: number | null;
  rttMs: number | null;
  failure: string | null;
  report: object | null;
}

interface Project {
  id: string;
  path: string;
}

declare module "../native" {
  interface PlannedCommands {
    p2p_start: { arguments: Record<never, never>; result: { addr: AddrRecord; endpointId: string } };
    p2p_stop: { arguments: Record<never, never>; result: null };
    p2p_status: { arguments: Record<never, never>; result: LinkStatus };
    p2p_sync_grants: { arguments: { phones: AuthorizedPhone[] }; result: number };
    p2p_enforce_grant_freshness: { arguments: Record<never, never>; result: boolean };
    p2p_send_zelvo: { arguments: { peer: string; msg: Envelope }; result: null };
    p2p_send_zelvo_artifact: {
      arguments: { peer: string; artifactId: string; requestId: string };
      result: null;
    };
    p2p_send_zelvo_codex_media: {
      arguments: { peer: string; handle: string; requestId: string; projects: Project[] };
      result: null;
    };
    p2p_take_zelvo_upload: {
      arguments: { uploadId: string; mime: string; size: number; digest: string };
      result: { path: string; size: number };
    };
  }
  interface PlannedEvents {
    "p2p://zelvo": { peer: string; msg: Envelope };
    "p2p://connections": { count: number };
    "p2p://peer": { accepted: boolean; peer: string | null; reason: string | null };
    "p2p://link": LinkEvent;
    "p2p://session": { peer: string; kind: string; detail: string | null };
  }
}
