// Written by the build from the commands' registration in C++: change it there.

export interface AppliedCatalog {
  injected: number;
  path: string;
  totalModels: number;
  addedModels: string[];
  runningAppServers: number[];
}

export interface Binding {
  provider: Provider;
  accountId: string;
}

export interface CatalogDigest {
  path: string;
  ours: boolean;
  readable: boolean;
  total: number;
  injected: number;
  relayLabels: string[];
}

export interface CatalogInjectionSpec {
  relayKey: string;
  relayLabel: string;
  includeDefaultModels: boolean;
  defaultModels: string[];
  customModels: string[];
  modelReasoning: Record<string, ModelReasoning>;
}

export interface CatalogRefreshStatus {
  managed: boolean;
  refreshNeeded: boolean;
}

export interface CatalogRoute {
  relayKey: string;
  upstream: ProxyUpstreamConfig | null;
}

export interface CcSwitchCandidate {
  id: string;
  name: string;
  baseUrl: string;
  hasApiKey: boolean;
  blocked: boolean;
  note: string | null;
}

export interface CcSwitchImport {
  imported: number;
  skipped: SkippedItem[];
  summary: CustomRelaySummary;
}

export interface CcSwitchImportItem {
  id: string;
  name: string;
  baseUrl: string;
}

export interface CcSwitchScan {
  installed: boolean;
  candidates: CcSwitchCandidate[];
  message: string | null;
}

export interface ClientProfileEnv {
  os: string;
  osVersion: string | null;
  arch: string;
  appVersion: string;
  codexVersion: string | null;
  proxyMode: string;
  codexAppExecutable: string | null;
}

export interface CodexAppModelRuntime {
  installed: boolean;
  appServers: number[];
}

export interface CodexAppStatus {
  supported: boolean;
  installed: boolean;
  path: string | null;
  displayName: string | null;
  storeAvailable: boolean;
  version: string | null;
  build: string | null;
}

export interface CodexAppUpdate {
  installedVersion: string | null;
  installedBuild: string | null;
  latestVersion: string | null;
  latestBuild: string | null;
  updateAvailable: boolean;
  reason: string | null;
  latestSize: number | null;
  platform: string;
  managedByStore: boolean;
  platformManagedByStore: boolean;
}

export interface CodexCliStatus {
  installed: boolean;
  version: string | null;
  path: string | null;
}

export interface CodexConfigDigest {
  parsed: boolean;
  route: RouteDigest;
  model: ModelDigest;
  scope: ScopeDigest;
  reset: ResetPlan;
}

export interface CodexConfigEditorSave {
  expectedHash: string;
  content: string;
}

export interface CodexConfigEditorSnapshot {
  path: string;
  exists: boolean;
  content: string;
  expectedHash: string;
}

export interface CodexConfigFilePreview {
  path: string;
  exists: boolean;
  readable: boolean;
  content: string;
  error: string | null;
  truncated: boolean;
  lineMarks: CodexConfigLineMark[];
}

export interface CodexConfigIssue {
  code: IssueCode;
  expected: string | null;
  actual: string | null;
}

export interface CodexConfigLineMark {
  line: number;
  level: MarkLevel;
}

export interface CodexConfigManagedStatus {
  level: StatusLevel;
  source: StatusSource;
  issues: CodexConfigIssue[];
}

export interface CodexConfigSnapshot {
  codexHome: string;
  activeProvider: string | null;
  baseUrl: string | null;
  hasApiKey: boolean;
  config: CodexConfigFilePreview;
  auth: CodexConfigFilePreview;
  env: CodexEnvVarPreview[];
  managedStatus: CodexConfigManagedStatus;
  digest: CodexConfigDigest;
}

export interface CodexDoctorSummary {
  source: string | null;
  codexVersion: string | null;
  schemaVersion: number | null;
  lines: string[];
}

export interface CodexEnvVarPreview {
  key: string;
  value: string | null;
  set: boolean;
  level: MarkLevel | null;
}

export interface CodexModelOption {
  id: string;
  name: string;
  efforts: string[];
  defaultEffort: string;
}

export interface CodexModelSelection {
  model: string | null;
  effort: string | null;
}

export interface CodexModelsSnapshot {
  models: CodexModelOption[];
  current: CodexModelSelection;
}

export interface CodexProject {
  name: string;
  path: string;
  trustLevel: string | null;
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

export interface CodexSpawnCandidates {
  paths: string[];
  officialAppInstalled: boolean | null;
  remedy: SpawnRemedy | null;
}

export interface ConfigChange {
  code: string;
  detail: string;
  reason: string;
}

export interface ContextWindowSetting {
  mode: WindowMode;
  global: number | null;
  perModel: Record<string, number>;
  billingThreshold: number;
}

export interface CustomRelayModelList {
  statusCode: number | null;
  ok: boolean;
  models: string[];
  defaultModel: string;
  message: string | null;
}

export interface CustomRelayService {
  id: string;
  name: string;
  baseUrl: string;
  apiKey: string;
  oauth?: Binding | null;
  websiteUrl: string;
  slugKey: string;
}

export interface CustomRelayServiceSummary {
  id: string;
  name: string;
  baseUrl: string;
  websiteUrl: string;
  hasApiKey: boolean;
  oauth: Binding | null;
  slugKey: string;
}

export interface CustomRelaySummary {
  korvelPosition: number;
  services: CustomRelayServiceSummary[];
}

export interface CustomRelayTestReport {
  ok: boolean;
  status: number | null;
  latencyMs: number;
  model: string;
  message: string | null;
  imageTest: boolean;
  replyText: string | null;
  replyImage: boolean;
  replyImageData: string | null;
  upstreamError: string | null;
}

export interface DevToolInstall {
  tool: string;
  stage: Stage;
  percent: number | null;
  step: string | null;
}

export interface DevToolInstallLog {
  tool: string;
  lines: string[];
}

export interface DevToolsStatus {
  codex: ToolState;
}

export type Drift = "modelProviderMismatch" | "providerMissing" | "baseUrlMismatch" | "bearerTokenMismatch";

export interface FetchedAnswer {
  status: number;
  headers: Record<string, string>;
  body: string;
}

export interface InstallLocation {
  ok: boolean;
  reason: InstallProblem | null;
  bundlePath: string | null;
}

export type InstallProblem = "translocated" | "dmg" | "readonly";

export type IssueCode = "noSnapshot" | "legacySnapshot" | "configReadFailed" | "configParseFailed" | "modelProviderMismatch" | "modelProviderMissing" | "disableResponseStorageMismatch" | "providerMissing" | "providerNameMismatch" | "baseUrlMismatch" | "wireApiMismatch" | "requiresOpenaiAuthMismatch" | "bearerTokenMissing" | "bearerTokenMismatch" | "apiKeyMissing" | "apiKeyMismatch" | "authModeMismatch" | "envOpenaiApiKeySet" | "envOpenaiBaseUrlSet";

export interface LoginPoll {
  status: LoginStatus;
  interval: number;
  saved: SavedCustomRelay | null;
}

export interface LoginStart {
  loginId: string;
  userCode: string;
  verificationUri: string;
  expiresAt: number;
  interval: number;
}

export type LoginStatus = "pending" | "complete";

export type MarkLevel = "expected" | "mismatch";

export interface McpEntry {
  name: string;
  command: string | null;
  enabled: boolean;
  managed: boolean;
}

export type Mode = "direct" | "system";

export interface ModelDigest {
  model: string | null;
  reasoningEffort: string | null;
  contextWindow: number | null;
  autoCompactLimit: number | null;
  serviceTier: string | null;
  serviceTierIsFaster: boolean;
  disableResponseStorage: boolean | null;
  approvalPolicy: string | null;
  sandboxMode: string | null;
  catalog: CatalogDigest | null;
  billingThreshold: number;
}

export interface ModelListDraft {
  baseUrl: string;
  apiKey: string;
}

export interface ModelReasoning {
  efforts: string[];
  defaultEffort: string | null;
}

export interface ModelWindow {
  slug: string;
  displayName: string;
  defaultWindow: number;
  maxWindow: number;
}

export interface ModelWindows {
  models: ModelWindow[];
  minWindow: number;
}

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

export interface OAuthStatus {
  label: string;
  needsLogin: boolean;
  expiresAt: number;
}

export interface PlanItem {
  code: string;
  count: number | null;
  detail: string | null;
}

export type Provider = "chatgpt" | "copilot" | "grok";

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

export interface ProxyPreference {
  mode: Mode;
}

export interface ProxyProbeResult {
  proxyRunning: boolean;
  localUnreachable: boolean;
  status: number | null;
  failure: string | null;
  gate: string | null;
  errorType: string | null;
  detail: string | null;
  requestId: string | null;
  rawError: string | null;
}

export interface ProxyUpstreamConfig {
  baseUrl: string;
  apiKey: string;
  modelOverride: string | null;
  relayId: string | null;
  label: string | null;
}

export interface QuotaSnapshot {
  fetchedAt: number;
  plan: string | null;
  windows: QuotaWindow[];
  creditBalance: string | null;
  unlimitedCredits: boolean;
  resets: ResetCredits;
  pendingResetId: string | null;
}

export interface QuotaWindow {
  id: string;
  name: string;
  seconds: number | null;
  remainingPercent: number | null;
  resetAt: number | null;
  limited: boolean;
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

export interface ReorderCustomRelay {
  korvelPosition: number;
  ids: string[];
}

export interface ResetCredits {
  available: number | null;
  applicable: number | null;
  expiresAt: number | null;
  expirations: number[];
  error: string | null;
}

export interface ResetPlan {
  available: boolean;
  removes: PlanItem[];
  keeps: PlanItem[];
}

export interface ResetResult {
  applied: boolean;
  snapshot: QuotaSnapshot | null;
  message: string | null;
}

export interface RestartOutcome {
  killed: boolean;
  reconnected: boolean;
  detail: string;
}

export interface RouteCatalog {
  schemaVersion: number;
  version: string;
  routes: RouteEntry[];
}

export interface RouteChange {
  status: RouteChangeStatus;
  state: RouteState;
}

export type RouteChangeStatus = "applied" | "superseded";

export interface RouteChoice {
  id: string;
  origin: string;
}

export interface RouteDigest {
  owner: string;
  providerId: string | null;
  providerName: string | null;
  baseUrl: string | null;
  target: string;
  localPort: number | null;
  hasBearerToken: boolean;
  requiresOpenaiAuth: boolean | null;
  wireApi: string | null;
  authMode: string | null;
  hasAuthApiKey: boolean;
  otherProviders: string[];
  linkDrift: Drift[];
}

export interface RouteEntry {
  id: string;
  name: string;
  baseUrl: string;
  primary: boolean;
}

export interface RoutePreferences {
  catalog: RouteCatalog;
  custom: RouteEntry[];
  manualId: string | null;
}

export interface RouteSample {
  origin: string;
  ms: number;
}

export interface RouteState {
  origin: string | null;
  origins: string[];
  revision: number;
  preferences: RoutePreferences | null;
  catalog: RouteCatalog | null;
  manualId: string | null;
}

export interface RouteToken {
  origin: string;
  revision: number;
}

export interface SaveCustomRelayConfig {
  id: string | null;
  name: string;
  baseUrl: string;
  apiKey: string | null;
  websiteUrl: string;
}

export interface SavedCustomRelay {
  id: string;
  summary: CustomRelaySummary;
}

export interface ScopeDigest {
  trustedProjects: TrustedProject[];
  mcpServers: McpEntry[];
  plugins: ToggleEntry[];
  skills: ToggleEntry[];
  notify: string | null;
  features: ToggleEntry[];
  otherSections: string[];
  otherTopKeys: string[];
}

export interface SkillCatalogIdentity {
  checksum: string | null;
  id: string;
  version: string;
  skillName: string;
}

export interface SkillHubBackup {
  id: string;
  skillId: string;
  displayName: string;
  version: string;
  reason: string;
  createdAtMs: number;
}

export interface SkillHubCatalogItem {
  id: string;
  skillName: string;
  displayName: string;
  iconUrl: string | null;
  summary: string;
  category: string;
  version: string;
  requiresApiKey: boolean | null;
  downloads: number;
  installs: number;
  stars: number;
  source: string;
  publisherName: string;
  publisherHandle: string;
  publisherVerified: boolean;
  subcategories: SkillHubSubcategory[];
  homepage: string;
  installable: boolean;
}

export interface SkillHubCatalogQuery {
  keyword: string | null;
  category: string | null;
  source: string | null;
  apiKey: string | null;
  sortBy: string;
  page: number;
  pageSize: number;
}

export interface SkillHubCatalogResponse {
  skills: SkillHubCatalogItem[];
  total: number;
  page: number;
  pageSize: number;
}

export interface SkillHubCategory {
  key: string;
  name: string;
  nameEn: string;
}

export interface SkillHubInstallRequest {
  slug: string;
  version: string;
  displayName: string | null;
  iconUrl: string | null;
}

export interface SkillHubManagedInstall {
  skill: SkillHubCatalogItem;
  status: SkillInstallStatus;
  managed: boolean;
  enabled: boolean;
}

export interface SkillHubSubcategory {
  key: string;
  name: string;
}

export interface SkillInstallStatus {
  id: string;
  state: SkillState;
  installedVersion: string | null;
  installPath: string;
}

export interface SkillPackageInfo {
  fileCount: number;
  totalBytes: number;
  hasScripts: boolean;
  hasAssets: boolean;
  hasDependencies: boolean | null;
  signed: boolean;
}

export type SkillState = "not_installed" | "path_conflict" | "modified" | "current" | "update_available" | "newer_local" | "local";

export interface SkippedItem {
  name: string;
  reason: string;
}

export type SpawnRemedy = "open_official_app" | "install_cli";

export type Stage = "download" | "install" | "done";

export interface StartCodexProxyOptions {
  upstream: ProxyUpstreamConfig | null;
  preferredPort: number | null;
}

export type StatusLevel = "ok" | "warning" | "error";

export type StatusSource = "snapshot" | "legacy" | "none";

export interface SystemProxyInfo {
  probed: boolean;
  pac: boolean;
  fixed: boolean;
  ours: boolean;
  pacUrl: string | null;
}

export interface TerminalApp {
  id: string;
  name: string;
  kind: TerminalKind;
}

export type TerminalKind = "terminal" | "vscode";

export interface ToggleEntry {
  name: string;
  enabled: boolean;
  managed: boolean;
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

export interface TrustedProject {
  path: string;
  trustLevel: string | null;
}

export interface UsageRollupDay {
  date: string;
  sealed: boolean;
  lines: UsageRollupLine[];
}

export interface UsageRollupLine {
  upstreamId: string | null;
  upstreamLabel: string | null;
  model: string | null;
  hour: number | null;
  requests: number;
  failures: number;
  inputTokens: number;
  cachedTokens: number;
  outputTokens: number;
}

export interface WindowConfig {
  mode: WindowMode;
  global: number | null;
  perModel: Record<string, number>;
}

export type WindowMode = "global" | "perModel";

export interface Commands {
  acknowledge_notification_activation: { arguments: { id: string }; result: null };
  apply_codex_model_catalog: { arguments: { specs: CatalogInjectionSpec[]; menuModels?: string[] | null }; result: AppliedCatalog };
  apply_relay_config: { arguments: { config: RelayConfig }; result: RelayStatus };
  cancel_provider_oauth: { arguments: { ownerUserId: string; loginId: string }; result: null };
  canonicalize_existing_dir: { arguments: { path: string }; result: string };
  check_codex_app_update: { arguments: Record<never, never>; result: CodexAppUpdate };
  check_install_location: { arguments: Record<never, never>; result: InstallLocation };
  choose_network_route: { arguments: { samples: RouteSample[]; manualId?: string | null }; result: RouteChoice };
  clear_codex_model_catalog: { arguments: Record<never, never>; result: null };
  clear_relay_config: { arguments: { providerId?: string | null }; result: null };
  client_profile_env: { arguments: Record<never, never>; result: ClientProfileEnv };
  codex_app_model_runtime: { arguments: Record<never, never>; result: CodexAppModelRuntime };
  codex_app_running: { arguments: Record<never, never>; result: boolean };
  codex_cli_status: { arguments: Record<never, never>; result: CodexCliStatus };
  codex_doctor_summary: { arguments: Record<never, never>; result: CodexDoctorSummary };
  codex_model_catalog_refresh_status: { arguments: Record<never, never>; result: CatalogRefreshStatus };
  codex_proxy_recent_events: { arguments: Record<never, never>; result: ProxyEvent[] };
  codex_proxy_status: { arguments: Record<never, never>; result: CodexProxyStatus };
  configure_network_route: { arguments: { origin: string; preferences: RoutePreferences; expectedRevision: number }; result: RouteChange };
  delete_custom_relay_config: { arguments: { ownerUserId: string; id: string }; result: CustomRelaySummary };
  delete_skill_hub_backup: { arguments: { backupId: string }; result: null };
  desktop_route_fetch: { arguments: { url: string; method: string; headers: Record<string, string>; body?: string | null; timeoutMs: number; useActiveRoute: boolean }; result: FetchedAnswer };
  detect_codex_app: { arguments: Record<never, never>; result: CodexAppStatus };
  dev_tools_status: { arguments: Record<never, never>; result: DevToolsStatus };
  download_invoice_pdf: { arguments: { url: string; destination: string }; result: null };
  failover_network_route: { arguments: { failed: RouteToken }; result: RouteState | null };
  fetch_relay_route_catalog: { arguments: { source: string }; result: RouteCatalog };
  get_machine_label: { arguments: Record<never, never>; result: string };
  import_cc_switch_codex_providers: { arguments: { ownerUserId: string; items: CcSwitchImportItem[] }; result: CcSwitchImport };
  install_codex_app: { arguments: { via?: string | null }; result: null };
  install_codex_app_update: { arguments: Record<never, never>; result: null };
  install_dev_tool: { arguments: { tool: string }; result: null };
  install_skill_hub_skill: { arguments: { request: SkillHubInstallRequest }; result: SkillInstallStatus };
  list_codex_projects: { arguments: Record<never, never>; result: CodexProject[] };
  list_codex_spawn_candidates: { arguments: Record<never, never>; result: CodexSpawnCandidates };
  list_custom_relay_models: { arguments: { ownerUserId: string; id?: string | null; draft?: ModelListDraft | null }; result: CustomRelayModelList };
  list_terminal_apps: { arguments: Record<never, never>; result: TerminalApp[] };
  network_proxy_preference: { arguments: Record<never, never>; result: ProxyPreference };
  network_route_is_dev: { arguments: Record<never, never>; result: boolean };
  network_route_snapshot: { arguments: Record<never, never>; result: RouteState };
  notification_authorization: { arguments: Record<never, never>; result: string };
  notify_local: { arguments: { input: NotifyInput }; result: null };
  notify_system: { arguments: { title: string; body: string; target: NotificationTarget }; result: null };
  open_codex_app: { arguments: Record<never, never>; result: null };
  open_codex_cli: { arguments: { terminal: string; directory: string }; result: null };
  open_notification_settings: { arguments: Record<never, never>; result: boolean };
  pending_notification_activation: { arguments: Record<never, never>; result: NotificationActivation | null };
  poll_provider_oauth: { arguments: { ownerUserId: string; loginId: string }; result: LoginPoll };
  probe_relay_via_proxy: { arguments: { model: string }; result: ProxyProbeResult };
  provider_oauth_quota: { arguments: { ownerUserId: string; serviceId: string; force: boolean }; result: QuotaSnapshot };
  provider_oauth_status: { arguments: { ownerUserId: string; serviceId: string; refreshToken: boolean }; result: OAuthStatus };
  read_codex_config_editor: { arguments: Record<never, never>; result: CodexConfigEditorSnapshot };
  read_codex_config_snapshot: { arguments: Record<never, never>; result: CodexConfigSnapshot };
  read_codex_model_windows: { arguments: { menuModels?: string[] | null }; result: ModelWindows };
  read_context_window_setting: { arguments: Record<never, never>; result: ContextWindowSetting };
  read_custom_relay_config: { arguments: { ownerUserId: string }; result: CustomRelaySummary };
  read_custom_relay_secret: { arguments: { ownerUserId: string; id: string }; result: CustomRelayService };
  read_proxy_usage_rollups: { arguments: Record<never, never>; result: UsageRollupDay[] };
  read_relay_status: { arguments: Record<never, never>; result: RelayStatus };
  relocate_to_applications: { arguments: Record<never, never>; result: null };
  remove_skill_hub_skill: { arguments: { id: string }; result: null };
  reorder_custom_relay_services: { arguments: { ownerUserId: string; order: ReorderCustomRelay }; result: CustomRelaySummary };
  reset_provider_oauth_quota: { arguments: { ownerUserId: string; serviceId: string; requestId: string; confirmation: string }; result: ResetResult };
  restart_codex_app: { arguments: Record<never, never>; result: RestartOutcome };
  restore_skill_hub_backup: { arguments: { backupId: string }; result: null };
  save_codex_config_editor: { arguments: { input: CodexConfigEditorSave }; result: null };
  save_context_window_setting: { arguments: { config: WindowConfig; menuModels?: string[] | null; cliRequestId?: string | null }; result: null };
  save_custom_relay_config: { arguments: { ownerUserId: string; config: SaveCustomRelayConfig }; result: SavedCustomRelay };
  scan_cc_switch_codex_providers: { arguments: Record<never, never>; result: CcSwitchScan };
  set_codex_catalog_routes: { arguments: { routes: CatalogRoute[] }; result: null };
  set_codex_host: { arguments: { host: string }; result: null };
  set_codex_model_defaults: { arguments: { selection: CodexModelSelection; expected: CodexModelSelection; expectedProvider?: string | null; cliRequestId?: string | null }; result: boolean };
  set_codex_proxy_upstream_override: { arguments: { config?: ProxyUpstreamConfig | null }; result: null };
  set_network_proxy_mode: { arguments: { mode: Mode; cliRequestId?: string | null }; result: ProxyPreference };
  set_prevent_sleep: { arguments: { system: boolean; display: boolean }; result: null };
  set_skill_hub_skill_enabled: { arguments: { id: string; enabled: boolean }; result: null };
  set_tray_account: { arguments: { account?: TrayAccount | null }; result: null };
  set_tray_active: { arguments: { active: boolean }; result: null };
  set_tray_update: { arguments: { version?: string | null }; result: null };
  skill_hub_backups: { arguments: Record<never, never>; result: SkillHubBackup[] };
  skill_hub_catalog: { arguments: { query: SkillHubCatalogQuery }; result: SkillHubCatalogResponse };
  skill_hub_categories: { arguments: Record<never, never>; result: SkillHubCategory[] };
  skill_hub_installed: { arguments: Record<never, never>; result: SkillHubManagedInstall[] };
  skill_hub_package_info: { arguments: { slug: string; version: string }; result: SkillPackageInfo };
  skill_hub_status: { arguments: { catalog: SkillCatalogIdentity[] }; result: SkillInstallStatus[] };
  start_codex_proxy: { arguments: { options?: StartCodexProxyOptions | null }; result: CodexProxyStatus };
  start_provider_oauth: { arguments: { ownerUserId: string; provider: Provider; name: string; serviceId?: string | null }; result: LoginStart };
  stop_codex_proxy_cmd: { arguments: Record<never, never>; result: null };
  system_proxy_info: { arguments: Record<never, never>; result: SystemProxyInfo };
  test_custom_relay_service: { arguments: { ownerUserId: string; id: string; model?: string | null }; result: CustomRelayTestReport };
  update_codex_proxy_upstream: { arguments: { config: ProxyUpstreamConfig }; result: null };
  zelvo_codex_app_ready: { arguments: Record<never, never>; result: boolean };
  zelvo_codex_models: { arguments: { codexThreadId?: string | null }; result: CodexModelsSnapshot };
}

export interface Events {
  "codex-catalog-refresh-due": null;
  "codex-proxy-event": ProxyEvent;
  "codex-proxy-gate": ProxyGateEvent;
  "desktop-network-route-changed": RouteState;
  "dev-tool-install": DevToolInstall;
  "dev-tool-install-log": DevToolInstallLog;
  "network-proxy-changed": ProxyPreference;
  "notification-activation": null;
  "tray-service-toggle": null;
  "tray-workspace-selected": string;
}

export const argumentNames: { [C in keyof Commands]: readonly string[] } = {
  acknowledge_notification_activation: ["id"],
  apply_codex_model_catalog: ["specs", "menuModels"],
  apply_relay_config: ["config"],
  cancel_provider_oauth: ["ownerUserId", "loginId"],
  canonicalize_existing_dir: ["path"],
  check_codex_app_update: [],
  check_install_location: [],
  choose_network_route: ["samples", "manualId"],
  clear_codex_model_catalog: [],
  clear_relay_config: ["providerId"],
  client_profile_env: [],
  codex_app_model_runtime: [],
  codex_app_running: [],
  codex_cli_status: [],
  codex_doctor_summary: [],
  codex_model_catalog_refresh_status: [],
  codex_proxy_recent_events: [],
  codex_proxy_status: [],
  configure_network_route: ["origin", "preferences", "expectedRevision"],
  delete_custom_relay_config: ["ownerUserId", "id"],
  delete_skill_hub_backup: ["backupId"],
  desktop_route_fetch: ["url", "method", "headers", "body", "timeoutMs", "useActiveRoute"],
  detect_codex_app: [],
  dev_tools_status: [],
  download_invoice_pdf: ["url", "destination"],
  failover_network_route: ["failed"],
  fetch_relay_route_catalog: ["source"],
  get_machine_label: [],
  import_cc_switch_codex_providers: ["ownerUserId", "items"],
  install_codex_app: ["via"],
  install_codex_app_update: [],
  install_dev_tool: ["tool"],
  install_skill_hub_skill: ["request"],
  list_codex_projects: [],
  list_codex_spawn_candidates: [],
  list_custom_relay_models: ["ownerUserId", "id", "draft"],
  list_terminal_apps: [],
  network_proxy_preference: [],
  network_route_is_dev: [],
  network_route_snapshot: [],
  notification_authorization: [],
  notify_local: ["input"],
  notify_system: ["title", "body", "target"],
  open_codex_app: [],
  open_codex_cli: ["terminal", "directory"],
  open_notification_settings: [],
  pending_notification_activation: [],
  poll_provider_oauth: ["ownerUserId", "loginId"],
  probe_relay_via_proxy: ["model"],
  provider_oauth_quota: ["ownerUserId", "serviceId", "force"],
  provider_oauth_status: ["ownerUserId", "serviceId", "refreshToken"],
  read_codex_config_editor: [],
  read_codex_config_snapshot: [],
  read_codex_model_windows: ["menuModels"],
  read_context_window_setting: [],
  read_custom_relay_config: ["ownerUserId"],
  read_custom_relay_secret: ["ownerUserId", "id"],
  read_proxy_usage_rollups: [],
  read_relay_status: [],
  relocate_to_applications: [],
  remove_skill_hub_skill: ["id"],
  reorder_custom_relay_services: ["ownerUserId", "order"],
  reset_provider_oauth_quota: ["ownerUserId", "serviceId", "requestId", "confirmation"],
  restart_codex_app: [],
  restore_skill_hub_backup: ["backupId"],
  save_codex_config_editor: ["input"],
  save_context_window_setting: ["config", "menuModels", "cliRequestId"],
  save_custom_relay_config: ["ownerUserId", "config"],
  scan_cc_switch_codex_providers: [],
  set_codex_catalog_routes: ["routes"],
  set_codex_host: ["host"],
  set_codex_model_defaults: ["selection", "expected", "expectedProvider", "cliRequestId"],
  set_codex_proxy_upstream_override: ["config"],
  set_network_proxy_mode: ["mode", "cliRequestId"],
  set_prevent_sleep: ["system", "display"],
  set_skill_hub_skill_enabled: ["id", "enabled"],
  set_tray_account: ["account"],
  set_tray_active: ["active"],
  set_tray_update: ["version"],
  skill_hub_backups: [],
  skill_hub_catalog: ["query"],
  skill_hub_categories: [],
  skill_hub_installed: [],
  skill_hub_package_info: ["slug", "version"],
  skill_hub_status: ["catalog"],
  start_codex_proxy: ["options"],
  start_provider_oauth: ["ownerUserId", "provider", "name", "serviceId"],
  stop_codex_proxy_cmd: [],
  system_proxy_info: [],
  test_custom_relay_service: ["ownerUserId", "id", "model"],
  update_codex_proxy_upstream: ["config"],
  zelvo_codex_app_ready: [],
  zelvo_codex_models: ["codexThreadId"],
};
