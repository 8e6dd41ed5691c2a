import type { Arguments } from "../src/native";
import type {
  CodexConfigSnapshot,
  CodexProxyStatus,
  Drift,
  ProxyUpstreamConfig,
  RelayStatus,
  WindowConfig,
} from "../src/native/contract";
import type { FakeBridge } from "./fakeBridge";

const modelWindows = {
  minWindow: 272_000,
  models: [
    { slug: "gpt-6.2-astra", displayName: "GPT-6.2-Astra", defaultWindow: 272_000, maxWindow: 872_000 },
    { slug: "gpt-6.2-sol", displayName: "GPT-6.2-Sol", defaultWindow: 500_000, maxWindow: 872_000 },
    { slug: "gpt-5.5", displayName: "GPT-5.5", defaultWindow: 272_000, maxWindow: 272_000 },
  ],
};

/** Replaces Codex's configuration and Korvel's proxy in tests. Tests can change every member. */
export class FakeCodex {
  /** The program that has set up Codex's current model provider ("desktop" for Korvel). Null if unknown. */
  owner: string | null = null;
  /** The name of Codex's current model provider if it is unknown which program has set it up. */
  unmarkedProvider: string | null = null;
  baseUrl: string | null = null;
  /** Set as long as Korvel hasn't removed its own settings, even if the user has. */
  appliedVia: string | null = null;
  drift: Drift[] = [];
  readable = true;
  switcher = false;
  proxy: {
    port: number;
    generation: string;
    upstream: ProxyUpstreamConfig | null;
    /** The relay service that answers in place of `upstream`. */
    override: ProxyUpstreamConfig | null;
  } | null = null;
  /** If not null, the proxy gets this port, as if its preferred one was taken. */
  freePort: number | null = null;
  /** The list of models that Korvel has given Codex for its menu. Null if Codex shows its own list. */
  catalog: Arguments<"apply_codex_model_catalog"> | null = null;
  /** The `relayKey` of each model service to which the proxy can send requests besides the default one. */
  routes: string[] = [];
  windows: WindowConfig = { mode: "global", global: null, perModel: {} };
  private starts = 0;

  constructor(bridge: FakeBridge) {
    bridge
      .answer("read_relay_status", () => this.status())
      .answer("read_codex_config_snapshot", () => this.snapshot())
      .answer("codex_proxy_status", () => this.proxyStatus())
      .answer("start_codex_proxy", ({ options }) => {
        const port = this.freePort ?? options?.preferredPort ?? 43127;
        const override = options?.upstreamOverride ?? null;
        this.proxy ??= { port, generation: `g${++this.starts}`, upstream: null, override };
        this.proxy.upstream = options?.upstream ?? this.proxy.upstream;
        return this.proxyStatus();
      })
      .answer("codex_port_was_taken", () => false)
      .answer("codex_legacy_thread_count", () => ({ active: 0, archived: 0 }))
      .answer("codex_threads_left", () => 0)
      .answer("apply_relay_config", ({ config }) => {
        Object.assign(this, { owner: "desktop", baseUrl: config.baseUrl, appliedVia: config.via, drift: [] });
        return this.status();
      })
      .answer("set_codex_proxy_upstream_override", ({ config }) => {
        if (!this.proxy) throw "本地代理未在运行";
        this.proxy.override = config ?? null;
        return null;
      })
      .answer("set_codex_catalog_routes", ({ routes }) => {
        if (!this.proxy) throw "本地代理未在运行";
        this.routes = routes.map(({ relayKey }) => relayKey);
        return null;
      })
      .answer("codex_model_catalog_refresh_status", () => ({
        managed: this.catalog !== null,
        refreshNeeded: false,
      }))
      .answer("apply_codex_model_catalog", (catalog) => {
        this.catalog = catalog;
        const injected = catalog.specs.reduce((sum, spec) => sum + spec.customModels.length, 0);
        const path = "/home/me/.codex/.korvel-model-catalog.json";
        return { injected, path, totalModels: 9, addedModels: [], runningAppServers: [] };
      })
      .answer("clear_codex_model_catalog", () => (this.catalog = null))
      .answer("read_context_window_setting", () => ({ ...this.windows, billingThreshold: 272_000 }))
      .answer("read_codex_model_windows", () => modelWindows)
      .answer("save_context_window_setting", ({ config }) => {
        this.windows = config;
        return null;
      })
      .answer("stop_codex_proxy_cmd", () => (this.proxy = null))
      .answer("clear_relay_config", () => {
        Object.assign(this, { owner: null, baseUrl: null, appliedVia: null, drift: [] });
        return null;
      })
      .answer("sync_hub_codex_tools", () => ({
        installed: true,
        directorySynced: true,
        sourceCount: 0,
        promptNames: [],
      }))
      .answer("clear_hub_codex_tools", () => null);
  }

  /**
   * Where Codex's requests go: to Korvel's proxy, to another service, or nowhere. "nowhere" means that only one
   * half is set up: the proxy runs but Codex's configuration doesn't lead to it, or the other way round.
   */
  get requestsGoTo(): "korvel" | "elsewhere" | "nowhere" {
    if (!this.proxy && this.owner !== "desktop") return "elsewhere";
    return this.proxy && this.baseUrl === `http://127.0.0.1:${this.proxy.port}/v1` ? "korvel" : "nowhere";
  }

  private status(): RelayStatus {
    return {
      activeProvider: this.owner ? "custom" : this.unmarkedProvider,
      baseUrl: this.baseUrl,
      hasApiKey: this.owner !== null,
      configPath: "/home/me/.codex/config.toml",
      authPath: "/home/me/.codex/auth.json",
      appliedVia: this.appliedVia,
      configChanges: [],
      configOwner: this.owner,
      thirdPartySwitcher: this.switcher,
      configReadable: this.readable,
      linkDrift: this.drift,
    };
  }

  /** Returns a summary of Codex's configuration, without the contents of config.toml and auth.json. */
  private snapshot(): CodexConfigSnapshot {
    const { activeProvider, baseUrl, hasApiKey, configPath, authPath } = this.status();
    const missing = {
      exists: false,
      readable: false,
      content: "",
      error: null,
      truncated: false,
      lineMarks: [],
    };
    return {
      codexHome: "/home/me/.codex",
      activeProvider,
      baseUrl,
      hasApiKey,
      config: { path: configPath, ...missing },
      auth: { path: authPath, ...missing },
      env: [],
      managedStatus: {
        level: "error",
        source: "none",
        issues: [{ code: "noSnapshot", expected: null, actual: null }],
      },
      digest: {
        parsed: false,
        route: {
          owner: "",
          providerId: null,
          providerName: null,
          baseUrl: null,
          target: "",
          localPort: null,
          hasBearerToken: false,
          requiresOpenaiAuth: null,
          wireApi: null,
          authMode: null,
          hasAuthApiKey: false,
          otherProviders: [],
          linkDrift: [],
        },
        model: {
          model: null,
          reasoningEffort: null,
          contextWindow: null,
          autoCompactLimit: null,
          serviceTier: null,
          serviceTierIsFaster: false,
          disableResponseStorage: null,
          approvalPolicy: null,
          sandboxMode: null,
          catalog: null,
          billingThreshold: 0,
        },
        scope: {
          trustedProjects: [],
          mcpServers: [],
          plugins: [],
          skills: [],
          notify: null,
          features: [],
          otherSections: [],
          otherTopKeys: [],
        },
        reset: { available: false, removes: [], keeps: [] },
      },
    };
  }

  private proxyStatus(): CodexProxyStatus {
    return {
      running: this.proxy !== null,
      port: this.proxy?.port ?? null,
      localToken: this.proxy && "local-token",
      generation: this.proxy?.generation ?? null,
      upstreamConfigured: Boolean(this.proxy?.upstream),
      requestsTotal: 0,
      requestsActive: 0,
      maxConcurrency: null,
    };
  }
}
