// Commands and events that the page already uses and whose native side is still to come, in the
// form of contract.ts. What stands there replaces what stands here.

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
  workbuddy_session: {
    arguments: { ownerUserId?: string | null; sessionToken?: string | null };
    result: null;
  };
  presence_heartbeat_start: { arguments: { token: string; payload: PresencePayload }; result: null };
  presence_heartbeat_update: { arguments: { payload: PresencePayload; immediate: boolean }; result: null };
  presence_heartbeat_stop: { arguments: None; result: null };
  check_cached_update: { arguments: { authToken?: string | null }; result: UpdateStatus };
  prepare_cached_update: { arguments: { authToken?: string | null }; result: UpdateStatus };
  install_cached_update: {
    arguments: { authToken?: string | null; expectedVersion: string };
    result: { installed: boolean; superseded: boolean; availableVersion: string | null };
  };
  sync_hub_codex_tools: { arguments: { apiKey: string }; result: object };
  clear_hub_codex_tools: { arguments: None; result: null };
}

export interface PlannedEvents {
  "presence-heartbeat": PresenceEvent;
  "desktop-update-download-progress": { version: string; percent: number };
}

export const plannedArgumentNames: { [C in keyof PlannedCommands]: readonly string[] } = {
  workbuddy_session: ["ownerUserId", "sessionToken"],
  presence_heartbeat_start: ["token", "payload"],
  presence_heartbeat_update: ["payload", "immediate"],
  presence_heartbeat_stop: [],
  check_cached_update: ["authToken"],
  prepare_cached_update: ["authToken"],
  install_cached_update: ["authToken", "expectedVersion"],
  sync_hub_codex_tools: ["apiKey"],
  clear_hub_codex_tools: [],
};
