import type { RouteState } from "../src/native/contract";
import type { FakeBridge } from "./fakeBridge";
import { FakeCodex } from "./fakeCodex";
import { FakeRelays } from "./fakeRelays";
import type { FakeService } from "./fakeService";
import { sampleRequests, sampleRollups, sampleToday, sampleUsage } from "./sampleUsage";

export const user = { id: "u1", phone: "13800138000" };

/** A signed-in user on a working installation. Gives the part of it that the service switches. */
export function fillBridge(bridge: FakeBridge) {
  bridge.files["session.json"] = { session: { token: "t1", user } };
  bridge.files["device.json"] = { deviceId: "d1" };
  let routes: RouteState = {
    origin: "http://127.0.0.1:8787",
    origins: ["http://127.0.0.1:8787"],
    revision: 1,
    ...{ preferences: null, catalog: null, manualId: null },
  };
  bridge
    .answer("network_route_is_dev", () => true)
    .answer("network_route_snapshot", () => routes)
    .answer("fetch_relay_route_catalog", () => {
      throw "暂时无法读取线路清单";
    })
    .answer("configure_network_route", ({ origin, preferences }) => {
      routes = {
        ...routes,
        origin,
        preferences,
        catalog: preferences.catalog,
        revision: routes.revision + 1,
      };
      return { status: "applied", state: routes };
    })
    .answer("choose_network_route", () => ({ id: "primary", origin: routes.origin! }))
    .answer("check_install_location", () => ({ ok: true, reason: null, bundlePath: null }))
    .answer("check_cached_update", () => ({ version: null, notes: null, ready: false }))
    .answer("client_profile_env", () => ({
      os: "linux",
      osVersion: "12",
      arch: "x86_64",
      appVersion: "0.41.50",
      codexVersion: null,
      proxyMode: "none",
      codexAppExecutable: null,
    }))
    .answer("get_machine_label", () => "工作室的电脑")
    .answer("pending_notification_activation", () => null)
    .answer("codex_proxy_recent_events", () => sampleRequests)
    .answer("read_proxy_usage_rollups", () => sampleRollups);
  for (const command of [
    "acknowledge_notification_activation",
    "notify_system",
    "presence_heartbeat_start",
    "presence_heartbeat_stop",
    "presence_heartbeat_update",
    "set_codex_host",
    "set_prevent_sleep",
    "set_tray_account",
    "set_tray_active",
    "set_tray_update",
    "workbuddy_session",
  ] as const)
    bridge.answer(command, () => null);
  bridge
    .answer("codex_app_running", () => false)
    .answer("codex_cli_status", () => ({
      ...{ installed: true, version: "0.177.3", path: "/home/me/.local/bin/codex" },
    }))
    .answer("list_terminal_apps", () => [{ id: "gnome-terminal", name: "终端", kind: "terminal" }])
    .answer("detect_codex_app", () => ({
      ...{ supported: false, installed: false, storeAvailable: false },
      ...{ path: null, displayName: null, version: null, build: null },
    }))
    .answer("codex_doctor_summary", () => ({
      source: "cli",
      codexVersion: "0.177.3",
      schemaVersion: 1,
      lines: ["config: ok", "network: ok"],
    }))
    .answer("system_proxy_info", () => ({
      probed: true,
      pac: false,
      fixed: false,
      ours: false,
      pacUrl: null,
    }))
    .answer("probe_relay_via_proxy", () => ({
      ...{ proxyRunning: true, localUnreachable: false, status: 200, failure: null, gate: null },
      ...{ errorType: null, detail: null, requestId: "req-1", rawError: null },
    }))
    .answer("network_proxy_preference", () => ({ mode: "direct" }))
    .answer("set_network_proxy_mode", ({ mode }) => ({ mode }))
    .answer("notification_authorization", () => "authorized")
    .answerShell("autostart|is_enabled", () => true);
  for (const key of [
    "autostart|enable",
    "autostart|disable",
    "window|set_size",
    "window|center",
    "opener|open_url",
  ])
    bridge.answerShell(key, () => null);
  bridge.answerShell("notification|is_permission_granted", () => true);
  new FakeRelays(bridge);
  return new FakeCodex(bridge);
}

export function fillService(service: FakeService) {
  service
    .answer("GET /api/health", { ok: true })
    .answer("GET /api/app/policy", { minSupportedVersion: "0.40.0" })
    .answer("GET /api/gateway/fallback", { available: false, epoch: null, consented: false, model: "" })
    .answer("GET /api/hub/notifications", { notifications: [] })
    .answer("GET /api/team/workspaces", {
      workspaces: [{ id: "team-1", name: "云杉工作室", role: "owner" }],
      activeWorkspaceId: null,
    })
    .answer("GET /api/account/overview", {
      account: { balance: { amountFen: 12_850 }, apiKeysAllowed: true, distributor: true },
      subscription: {
        active: true,
        plan: { name: "专业版" },
        expiresAt: "2099-03-01T00:00:00Z",
        isTrial: false,
        fiveHours: { usedFen: 420, capFen: 1_000 },
        week: { usedFen: 900, capFen: 5_000 },
        allowOverflow: true,
      },
      usage: sampleToday,
    })
    .answer("GET /api/usage/summary", ({ path }) => sampleUsage(Number(/=(\d+)d$/.exec(path)?.[1] ?? 10)))
    .answer("POST /api/subscription/overflow", {})
    .answer("GET /api/relay/config", {
      baseUrl: "http://127.0.0.1:8787/v1",
      apiKey: "qoz-key",
      model: "gpt-5.5",
      providerId: "custom",
      providerName: "OpenAI",
    })
    .answer("GET /api/relay/models", { models: [{ id: "gpt-5.5" }, { id: "gpt-5.5-mini" }] })
    .answer("GET /api/announcements", {
      items: [
        {
          id: "a2",
          title: "新的备用线路已上线",
          body: "主线路不稳定时，Korvel 会自动切换，无需任何操作。",
          createdAt: "2026-01-12T02:00:00Z",
        },
        {
          id: "a1",
          title: "欢迎使用 Korvel",
          body: "打开侧边栏中的开关，Codex 就能使用。",
          createdAt: "2026-01-05T02:00:00Z",
        },
      ],
    })
    .answer("GET /api/relay/api-keys", {
      keys: [
        {
          id: "k1",
          name: "公司服务器",
          prefix: "qoz-7f3a",
          createdAt: "2026-01-03T02:00:00Z",
          lastUsedAt: "2026-01-12T07:41:00Z",
        },
        {
          id: "k2",
          name: "持续集成",
          prefix: "qoz-c21e",
          createdAt: "2026-01-09T02:00:00Z",
          lastUsedAt: null,
        },
      ],
    })
    .answer("POST /api/relay/api-keys", { secret: "qoz-example-5b2e6c9f0a7d4831" })
    .answer("DELETE /api/relay/api-keys/k1", {})
    .answer("POST /api/billing/redeem/preview", { title: "30 天专业套餐", note: "兑换后立即生效" })
    .answer("POST /api/billing/redeem", {})
    .answer("GET /api/team/workspaces/team-1/members", {
      members: [
        { userId: "u1", phone: "13800138000", role: "owner", remark: null },
        { userId: "u2", phone: "13900139000", role: "member", remark: "小林" },
      ],
    })
    .answer("GET /api/team/workspaces/team-1/billing", {
      balance: { amountFen: 36_000 },
      seats: [
        {
          id: "s1",
          status: "active",
          expiresAt: "2099-03-01T00:00:00Z",
          assignedUserId: "u2",
          plan: { name: "专业版" },
        },
        {
          id: "s2",
          status: "active",
          expiresAt: "2099-03-01T00:00:00Z",
          assignedUserId: null,
          plan: { name: "专业版" },
        },
      ],
    })
    .answer("GET /api/distributor", {
      unsettledFen: 42_000,
      settledFen: 180_000,
      downlines: 1,
      codeKinds: [{ kind: "pro-30", name: "30 天专业套餐" }],
    })
    .answer("GET /api/distributor/codes", {
      codes: [
        { code: "KRV-8F2A-91CD", name: "30 天专业套餐", createdAt: "2026-01-10T02:00:00Z", usedAt: null },
      ],
    })
    .answer("GET /api/distributor/downlines", {
      downlines: [
        { userId: "u9", phone: "137****2468", joinedAt: "2026-01-02T02:00:00Z", earnedFen: 42_000 },
      ],
    })
    .answer("GET /api/distributor/settlements", { settlements: [] })
    .answer("GET /api/billing/invoices", {
      titles: [
        {
          id: "i1",
          isDefault: true,
          kind: "company",
          invoiceType: "special",
          name: "云杉软件（杭州）有限公司",
          taxNo: "91330100MA2B1C2D3E",
          email: "finance@example.com",
          address: "杭州市西湖区文三路 1 号",
          phone: "0571-88000000",
          bankName: "招商银行杭州分行",
          bankAccount: "5719 0000 0000 0000",
        },
        { id: "i2", isDefault: false, kind: "personal", invoiceType: "general", name: "林小雨", taxNo: "" },
      ],
    })
    .answer("GET /api/status", () => ({
      indicator: "degraded",
      updatedAt: new Date().toISOString(),
      components: [
        { name: "Responses", state: "operational" },
        { name: "Images", state: "degraded" },
      ],
    }))
    .answer("GET /api/account/devices", {
      maxDesktopDevices: 2,
      devices: [
        {
          kind: "desktop",
          deviceId: "d1",
          label: "工作室的电脑",
          online: true,
          createdAt: "2026-01-05T02:00:00Z",
          lastSeenAt: "2026-01-12T07:41:00Z",
        },
        {
          kind: "mobile",
          deviceId: "m1",
          label: "我的手机",
          online: true,
          createdAt: "2026-01-08T02:00:00Z",
        },
        { kind: "desktop", deviceId: "0123456789abc", online: false, createdAt: "2025-11-02T02:00:00Z" },
      ],
    })
    .answer("POST /api/workspace/active", {})
    .answer("POST /api/relay/revoke", {})
    .answer("POST /api/auth/registration-requirement", { inviteRequired: false })
    .answer("POST /api/auth/send-code", { devCode: "246810" })
    .answer("POST /api/auth/verify", { token: "t1", user });
}
