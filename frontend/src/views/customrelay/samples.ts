import type { FakeBridge } from "../../../test/fakeBridge";
import type { CustomRelayServiceSummary, QuotaSnapshot } from "../../native/contract";

/**
 * Model services that the user has added: one with an API key, one with a ChatGPT account, and one whose
 * account can no longer sign in.
 */
export const relays: CustomRelayServiceSummary[] = [
  {
    id: "0f3a9c1e-77aa-4b1e-9d11-2c6d8f0a1b2c",
    name: "实验室",
    baseUrl: "https://studio.example/v1",
    websiteUrl: "https://studio.example",
    hasApiKey: true,
    oauth: null,
    slugKey: "lab",
  },
  {
    id: "5b2e6c9f-1d3a-4c5e-8f70-9a1b2c3d4e5f",
    name: "我的账号",
    baseUrl: "https://chatgpt.com/backend-api/codex",
    websiteUrl: "",
    hasApiKey: false,
    oauth: { provider: "chatgpt", accountId: "a1" },
    slugKey: "mine",
  },
  {
    id: "9c8b7a65-4321-4fed-8cba-0123456789ab",
    name: "Grok",
    baseUrl: "https://grok.example/v1",
    websiteUrl: "",
    hasApiKey: false,
    oauth: { provider: "grok", accountId: "a2" },
    slugKey: "grok",
  },
];

const inHours = (hours: number) => Math.floor(Date.now() / 1000) + hours * 3600;

export const quota = (): QuotaSnapshot => ({
  fetchedAt: inHours(0),
  plan: "plus",
  windows: [
    {
      id: "main:primary_window",
      name: "模型使用",
      seconds: 18_000,
      remainingPercent: 72,
      resetAt: inHours(3),
      limited: false,
    },
    {
      id: "main:secondary_window",
      name: "模型使用",
      seconds: 604_800,
      remainingPercent: 40,
      resetAt: inHours(80),
      limited: false,
    },
  ],
  creditBalance: null,
  unlimitedCredits: false,
  resets: { available: 2, applicable: 2, expiresAt: inHours(400), expirations: [inHours(400)], error: null },
  pendingResetId: null,
});

/** The user's relay services and accounts, as the native side keeps them. */
export class FakeRelays {
  services = structuredClone(relays);
  quota = quota();

  constructor(bridge: FakeBridge) {
    const summary = () => ({ korvelPosition: 0, services: this.services });
    const find = (id: string) => {
      const service = this.services.find((each) => each.id === id);
      if (!service) throw "该服务不存在，请刷新后重试";
      return service;
    };
    bridge
      .answer("read_custom_relay_config", summary)
      .answer("read_custom_relay_secret", ({ id }) => {
        const service = find(id);
        return { ...service, apiKey: `sk-${service.slugKey}` };
      })
      .answer("save_custom_relay_config", ({ config: { id, apiKey, ...texts } }) => {
        const saved = id ?? `new-${this.services.length}`;
        if (id) Object.assign(find(id), texts);
        else
          this.services.push({
            id: saved,
            hasApiKey: apiKey !== null,
            oauth: null,
            slugKey: saved,
            ...texts,
          });
        return { id: saved, summary: summary() };
      })
      .answer("delete_custom_relay_config", ({ id }) => {
        this.services = this.services.filter((each) => each.id !== id);
        return summary();
      })
      .answer("reorder_custom_relay_services", ({ order: { ids } }) => {
        this.services = ids.map(find);
        return summary();
      })
      .answer("list_custom_relay_models", () => ({
        statusCode: null,
        ok: true,
        models: ["gpt-5.5", "kimi-k2.5", "glm-5", "deepseek-v4-pro", "qwen3-coder-plus"],
        defaultModel: "gpt-5.5",
        message: null,
      }))
      .answer("test_custom_relay_service", ({ model }) => ({
        ok: true,
        status: 200,
        latencyMs: 1_240,
        model: model ?? "",
        message: null,
        imageTest: false,
        replyText: "你好！我可以正常工作。",
        upstreamError: null,
        replyImage: false,
        replyImageData: null,
      }))
      .answer("scan_cc_switch_codex_providers", () => ({
        installed: true,
        message: null,
        candidates: [
          {
            id: "c1",
            name: "公司网关",
            baseUrl: "https://gateway.example/v1",
            hasApiKey: true,
            blocked: false,
            note: null,
          },
          {
            id: "c2",
            name: "旧配置",
            baseUrl: "",
            hasApiKey: false,
            blocked: true,
            note: "没有 API 地址",
          },
        ],
      }))
      .answer("provider_oauth_status", () => ({
        label: "me@example.com",
        needsLogin: false,
        expiresAt: inHours(5),
      }))
      .answer("provider_oauth_quota", () => this.quota)
      .answer("start_provider_oauth", () => ({
        loginId: "login-1",
        userCode: "KQZT-8RWD",
        verificationUri: "https://auth.openai.com/codex/device",
        expiresAt: inHours(0) + 900,
        interval: 5,
      }))
      .answer("poll_provider_oauth", () => ({ status: "pending", interval: 5, saved: null }))
      .answer("cancel_provider_oauth", () => null);
  }
}

export default (bridge: FakeBridge) => void new FakeRelays(bridge);
