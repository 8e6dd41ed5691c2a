import type { CodexConfigSnapshot } from "../src/native/contract";
import type { FakeBridge } from "./fakeBridge";

const toml = `model_provider = "custom"
model = "gpt-5.5"
model_reasoning_effort = "high"
disable_response_storage = true
notify = ["/usr/local/bin/notify-me", "--quiet"]
model_catalog_json = "/home/me/.codex/.korvel-model-catalog.json"

[model_providers.custom]
name = "OpenAI"
base_url = "http://127.0.0.1:43127/v1"
wire_api = "chat"
requires_openai_auth = false
experimental_bearer_token = "qozl••••9f3a"

[model_providers.custom.http_headers]
x-korvel-client = "desktop"

[projects."/home/me/work/shop"]
trust_level = "trusted"

[mcp_servers.figma]
command = "npx"
args = ["-y", "figma-developer-mcp"]
`;

const lineOf = (text: string) => toml.split("\n").findIndex((line) => line.startsWith(text)) + 1;

/**
 * Codex's configuration while it leads to Korvel's proxy. Also contains settings of the user, and one line
 * that another program has changed.
 */
const sampleConfig = (): CodexConfigSnapshot => ({
  codexHome: "/home/me/.codex",
  activeProvider: "custom",
  baseUrl: "http://127.0.0.1:43127/v1",
  hasApiKey: true,
  config: {
    path: "/home/me/.codex/config.toml",
    exists: true,
    readable: true,
    error: null,
    truncated: false,
    content: toml,
    lineMarks: [
      { line: lineOf("model_provider ="), level: "expected" },
      { line: lineOf("base_url"), level: "expected" },
      { line: lineOf("wire_api"), level: "mismatch" },
    ],
  },
  auth: {
    path: "/home/me/.codex/auth.json",
    exists: false,
    readable: false,
    error: null,
    truncated: false,
    content: "",
    lineMarks: [],
  },
  env: [{ key: "OPENAI_API_KEY", value: null, set: false, level: null }],
  managedStatus: {
    level: "error",
    source: "snapshot",
    issues: [{ code: "wireApiMismatch", expected: "responses", actual: "chat" }],
  },
  digest: {
    parsed: true,
    route: {
      owner: "desktop",
      providerId: "custom",
      providerName: "OpenAI",
      target: "localProxy",
      baseUrl: "http://127.0.0.1:43127/v1",
      localPort: 43127,
      hasBearerToken: true,
      requiresOpenaiAuth: false,
      wireApi: "chat",
      authMode: "apikey",
      hasAuthApiKey: true,
      otherProviders: [],
      linkDrift: [],
    },
    model: {
      model: "gpt-5.5",
      reasoningEffort: "high",
      contextWindow: null,
      autoCompactLimit: null,
      serviceTier: null,
      serviceTierIsFaster: false,
      disableResponseStorage: true,
      approvalPolicy: null,
      sandboxMode: null,
      catalog: null,
      billingThreshold: 272_000,
    },
    scope: {
      trustedProjects: [{ path: "/home/me/work/shop", trustLevel: "trusted" }],
      mcpServers: [
        { name: "figma", command: "npx", enabled: true, managed: false },
        { name: "korvel_hub", command: "korvel", enabled: true, managed: true },
      ],
      plugins: [],
      skills: [{ name: "写周报", enabled: false, managed: false }],
      notify: "notify-me …",
      features: [{ name: "web_search", enabled: true, managed: false }],
      otherSections: [],
      otherTopKeys: [],
    },
    reset: {
      available: true,
      removes: [
        { code: "provider", count: null, detail: "custom" },
        { code: "topKeys", count: null, detail: "model_provider、model" },
        { code: "service", count: null, detail: null },
      ],
      keeps: [
        { code: "trustedProjects", count: 1, detail: null },
        { code: "mcpServers", count: 1, detail: null },
        { code: "sessions", count: null, detail: null },
      ],
    },
  },
});

export function fillConfig(bridge: FakeBridge) {
  const config = sampleConfig();
  bridge
    .answer("read_codex_config_snapshot", () => config)
    .answer("read_codex_config_editor", () => ({
      path: config.config.path,
      exists: true,
      content: config.config.content,
      expectedHash: "h1",
    }))
    .answer("save_codex_config_editor", ({ input }) => {
      config.config.content = input.content;
      return null;
    })
    .answer("zelvo_codex_models", () => ({
      models: [
        { id: "gpt-5.5", name: "GPT-5.5", efforts: ["low", "medium", "high"], defaultEffort: "medium" },
        { id: "gpt-5.5-mini", name: "GPT-5.5 mini", efforts: ["low"], defaultEffort: "low" },
      ],
      current: { model: "gpt-5.5", effort: "high" },
    }))
    .answer("set_codex_model_defaults", ({ selection }) => {
      Object.assign(config.digest.model, { model: selection.model, reasoningEffort: selection.effort });
      return true;
    });
  return config;
}
