// Commands and events that the page already uses and whose native side is still to come, in the
// form of contract.ts. What stands there replaces what stands here.

export interface RouteEntry {
  id: string;
  name: string;
  baseUrl: string;
  primary: boolean;
}

export interface RouteCatalog {
  schemaVersion: number;
  version: string;
  routes: RouteEntry[];
}

export interface RoutePreferences {
  catalog: RouteCatalog;
  custom: RouteEntry[];
  manualId: string | null;
}

export interface RouteToken {
  origin: string;
  revision: number;
}

export interface RouteState {
  origin: string | null;
  origins: string[];
  revision: number;
  preferences: RoutePreferences | null;
  catalog: RouteCatalog | null;
  manualId: string | null;
}

export interface PresenceEvent {
  kind: string;
  atMs: number;
  sampleStartedMs: number;
  origin: string;
  usedBackup: boolean;
  latencyMs: number | null;
  cause: string | null;
  code: string | null;
}

type None = Record<never, never>;

export interface PlannedCommands {
  network_route_is_dev: { arguments: None; result: boolean };
  network_route_snapshot: { arguments: None; result: RouteState };
  configure_network_route: {
    arguments: { origin: string; preferences: RoutePreferences; expectedRevision: number };
    result: { status: "applied" | "superseded"; state: RouteState };
  };
  choose_network_route: {
    arguments: { samples: { origin: string; ms: number }[]; manualId?: string | null };
    result: { id: string; origin: string };
  };
  fetch_relay_route_catalog: { arguments: { source: string }; result: RouteCatalog };
  failover_network_route: { arguments: { failed: RouteToken }; result: RouteState | null };
  desktop_route_fetch: {
    arguments: {
      url: string;
      method: string;
      headers: Record<string, string>;
      body?: string | null;
      timeoutMs: number;
      useActiveRoute: boolean;
    };
    result: { status: number; headers: Record<string, string>; body: string };
  };
  workbuddy_session: {
    arguments: { ownerUserId?: string | null; sessionToken?: string | null };
    result: null;
  };
  stop_codex_proxy_cmd: { arguments: None; result: null };
  clear_relay_config: { arguments: { providerId?: string | null }; result: null };
}

export interface PlannedEvents {
  "desktop-network-route-changed": RouteState;
  "presence-heartbeat": PresenceEvent;
}

export const plannedArgumentNames: { [C in keyof PlannedCommands]: readonly string[] } = {
  network_route_is_dev: [],
  network_route_snapshot: [],
  configure_network_route: ["origin", "preferences", "expectedRevision"],
  choose_network_route: ["samples", "manualId"],
  fetch_relay_route_catalog: ["source"],
  failover_network_route: ["failed"],
  desktop_route_fetch: ["url", "method", "headers", "body", "timeoutMs", "useActiveRoute"],
  workbuddy_session: ["ownerUserId", "sessionToken"],
  stop_codex_proxy_cmd: [],
  clear_relay_config: ["providerId"],
};
