// Written by the build from the commands' registration in C++: change it there.

export interface CatalogRoute {
  relayKey: string;
  upstream: ProxyUpstreamConfig | null;
}

export interface CodexProxyStatus {
  running: boolean;
  port: number | null;
  localToken: string | null;
  generation: string | null;
  upstreamConfigured: boolean;
  requestsTotal: number;
  requestsActive: number;
  maxConcurrency: number | null;
}

export interface ConfigChange {
  code: string;
  detail: string;
  reason: string;
}

export interface DevToolsStatus {
  codex: ToolState;
}

export type Drift = "modelProviderMismatch" | "providerMissing" | "baseUrlMismatch" | "bearerTokenMismatch";

export interface NotificationActivation {
  id: string;
  target: NotificationTarget;
}

export interface NotificationTarget {
  view: NotificationView;
  workspaceId?: string | null;
}

export type NotificationView = "overview" | "announcement" | "zelvo" | "recharge" | "plans" | "team";

export interface NotifyInput {
  kind: string;
  title: string;
  body: string;
  dedupeKey: string | null;
}

export interface ProxyEvent {
  id: number;
  kind: string;
  phase: string | null;
  atMs: number;
  method: string;
  path: string;
  bytesIn: number;
  bytesSent: number | null;
  encoding: string | null;
  images: number | null;
  files: number | null;
  assetBytes: number | null;
  assetBytesAfter: number | null;
  threadHash: string | null;
  requestKind: string | null;
  routingReason: string | null;
  status: number | null;
  assetsMs: number | null;
  gwMs: number | null;
  upMs: number | null;
  readyMs: number | null;
  ttfbMs: number | null;
  durMs: number | null;
  bytesOut: number | null;
  tokensOut: number | null;
  inputTokens: number | null;
  cachedTokens: number | null;
  uploadMs: number | null;
  requestId: string | null;
  upstreamRequestId: string | null;
  error: string | null;
  failure: string | null;
  upstreamId: string | null;
  upstreamLabel: string | null;
  model: string | null;
  reasoningEffort: string | null;
}

export interface ProxyGateEvent {
  code: string;
  request_id?: string | null;
  from_model?: string | null;
  to_model?: string | null;
}

export interface ProxyUpstreamConfig {
  baseUrl: string;
  apiKey: string;
  modelOverride: string | null;
  relayId: string | null;
  label: string | null;
}

export interface RelayConfig {
  baseUrl: string;
  apiKey: string;
  model: string;
  providerId: string;
  providerName: string;
  via: string | null;
}

export interface RelayStatus {
  activeProvider: string | null;
  baseUrl: string | null;
  hasApiKey: boolean;
  configPath: string;
  authPath: string;
  appliedVia: string | null;
  configChanges: ConfigChange[];
  configOwner: string | null;
  thirdPartySwitcher: boolean;
  configReadable: boolean;
  linkDrift: Drift[];
}

export interface StartCodexProxyOptions {
  upstream: ProxyUpstreamConfig | null;
  preferredPort: number | null;
}

export interface ToolState {
  installed: boolean;
  applied: boolean;
  path?: string | null;
}

export interface TrayAccount {
  userLabel: string;
  workspaceName: string | null;
  workspaces: TrayWorkspace[];
  planLabel: string | null;
  window5hPercent: number | null;
  window1wPercent: number | null;
  walletLabel: string | null;
}

export interface TrayWorkspace {
  id: string;
  name: string;
  selected: boolean;
}

export interface Commands {
  acknowledge_notification_activation: { arguments: { id: string }; result: null };
  apply_relay_config: { arguments: { config: RelayConfig }; result: RelayStatus };
  clear_relay_config: { arguments: { providerId?: string | null }; result: null };
  codex_proxy_recent_events: { arguments: Record<never, never>; result: ProxyEvent[] };
  codex_proxy_status: { arguments: Record<never, never>; result: CodexProxyStatus };
  dev_tools_status: { arguments: Record<never, never>; result: DevToolsStatus };
  notification_authorization: { arguments: Record<never, never>; result: string };
  notify_local: { arguments: { input: NotifyInput }; result: null };
  notify_system: { arguments: { title: string; body: string; target: NotificationTarget }; result: null };
  open_notification_settings: { arguments: Record<never, never>; result: boolean };
  pending_notification_activation: { arguments: Record<never, never>; result: NotificationActivation | null };
  read_relay_status: { arguments: Record<never, never>; result: RelayStatus };
  set_codex_catalog_routes: { arguments: { routes: CatalogRoute[] }; result: null };
  set_codex_proxy_upstream_override: { arguments: { config?: ProxyUpstreamConfig | null }; result: null };
  set_tray_account: { arguments: { account?: TrayAccount | null }; result: null };
  set_tray_active: { arguments: { active: boolean }; result: null };
  set_tray_update: { arguments: { version?: string | null }; result: null };
  start_codex_proxy: { arguments: { options?: StartCodexProxyOptions | null }; result: CodexProxyStatus };
  stop_codex_proxy_cmd: { arguments: Record<never, never>; result: null };
  update_codex_proxy_upstream: { arguments: { config: ProxyUpstreamConfig }; result: null };
}

export interface Events {
  "codex-proxy-event": ProxyEvent;
  "codex-proxy-gate": ProxyGateEvent;
  "notification-activation": null;
  "tray-service-toggle": null;
  "tray-workspace-selected": string;
}

export const argumentNames: { [C in keyof Commands]: readonly string[] } = {
  acknowledge_notification_activation: ["id"],
  apply_relay_config: ["config"],
  clear_relay_config: ["providerId"],
  codex_proxy_recent_events: [],
  codex_proxy_status: [],
  dev_tools_status: [],
  notification_authorization: [],
  notify_local: ["input"],
  notify_system: ["title", "body", "target"],
  open_notification_settings: [],
  pending_notification_activation: [],
  read_relay_status: [],
  set_codex_catalog_routes: ["routes"],
  set_codex_proxy_upstream_override: ["config"],
  set_tray_account: ["account"],
  set_tray_active: ["active"],
  set_tray_update: ["version"],
  start_codex_proxy: ["options"],
  stop_codex_proxy_cmd: [],
  update_codex_proxy_upstream: ["config"],
};
