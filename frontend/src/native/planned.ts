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

export interface PresencePayload {
  remoteControlEnabled: boolean;
  zelvoRunning: boolean;
  capabilities: unknown;
}

export interface UpdateStatus {
  version: string | null;
  notes: string | null;
  /** The verified package is here already. */
  ready: boolean;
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
  presence_heartbeat_start: { arguments: { token: string; payload: PresencePayload }; result: null };
  presence_heartbeat_update: { arguments: { payload: PresencePayload; immediate: boolean }; result: null };
  presence_heartbeat_stop: { arguments: None; result: null };
  set_prevent_sleep: { arguments: { system: boolean; display: boolean }; result: null };
  client_profile_env: { arguments: None; result: object };
  read_custom_relay_config: { arguments: { ownerUserId: string }; result: object };
  set_codex_host: { arguments: { host: "app" | "cli" }; result: null };
  check_install_location: {
    arguments: None;
    result: { ok: boolean; reason: "translocated" | "dmg" | "readonly" | null; bundlePath: string | null };
  };
  relocate_to_applications: { arguments: None; result: null };
  check_cached_update: { arguments: { authToken?: string | null }; result: UpdateStatus };
  prepare_cached_update: { arguments: { authToken?: string | null }; result: UpdateStatus };
  install_cached_update: {
    arguments: { authToken?: string | null; expectedVersion: string };
    result: { installed: boolean; superseded: boolean; availableVersion: string | null };
  };
  get_machine_label: { arguments: None; result: string };
}

export interface PlannedEvents {
  "desktop-network-route-changed": RouteState;
  "presence-heartbeat": PresenceEvent;
  "desktop-update-download-progress": { version: string; percent: number };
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
  presence_heartbeat_start: ["token", "payload"],
  presence_heartbeat_update: ["payload", "immediate"],
  presence_heartbeat_stop: [],
  set_prevent_sleep: ["system", "display"],
  client_profile_env: [],
  read_custom_relay_config: ["ownerUserId"],
  set_codex_host: ["host"],
  check_install_location: [],
  relocate_to_applications: [],
  check_cached_update: ["authToken"],
  prepare_cached_update: ["authToken"],
  install_cached_update: ["authToken", "expectedVersion"],
  get_machine_label: [],
};
