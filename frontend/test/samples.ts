import type { RouteState } from "../src/native/contract";
import type { FakeBridge } from "./fakeBridge";
import { FakeCodex } from "./fakeCodex";
import type { FakeService } from "./fakeService";
import { sampleRequests, sampleRollups, sampleToday, sampleUsage } from "./sampleUsage";

export const user = { id: "u1", phone: "13800138000" };

type Fill = (bridge: FakeBridge, service: FakeService) => void;
const ofViews = import.meta.glob<Fill>("../src/views/*/samples.ts", { eager: true, import: "default" });

/**
 * Sets up answers for a signed-in user, with the samples of each view. Returns the fake of Codex's
 * configuration and Korvel's proxy.
 */
export function fillSamples(bridge: FakeBridge, service: FakeService): FakeCodex {
  fillBridge(bridge);
  fillService(service);
  const codex = new FakeCodex(bridge);
  Object.values(ofViews).forEach((fill) => fill(bridge, service));
  return codex;
}

function fillBridge(bridge: FakeBridge) {
  bridge.files["session.json"] = { session: { token: "t1", user } };
  bridge.files["device.json"] = { deviceId: "d1" };
  let routes: RouteState = {
    origin: "http://127.0.0.1:8787",
    origins: ["http://127.0.0.1:8787"],
    revision: 1,
    preferences: null,
    catalog: null,
    manualId: null,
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
    .answer("desktop_pet_status", () => ({ enabled: false, visible: false }))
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
    .answer("check_cached_update", () => ({ version: null, notes: null, ready: false }))
    .answer("codex_app_running", () => false)
    .answer("codex_cli_status", () => ({
      installed: true,
      version: "0.177.3",
      path: "/home/me/.local/bin/codex",
    }))
    .answer("list_terminal_apps", () => [{ id: "gnome-terminal", name: "终端", kind: "terminal" }])
    .answer("detect_codex_app", () => ({
      supported: false,
      installed: false,
      storeAvailable: false,
      path: null,
      displayName: null,
      version: null,
      build: null,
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
    .answer("environment_names_proxy", () => false)
    .answer("codex_detour", () => null)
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
}

function fillService(service: FakeService) {
  service
    .answer("GET /api/health", { ok: true })
    .answer("POST /api/account/devices/profile", {})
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
        plan: {
          id: "标准-30",
          name: "标准月度套餐",
          tier: "标准",
          periodDays: 30,
          priceFen: 9_900,
          cap5h: 600,
          cap1w: 3_000,
        },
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
    .answer("POST /api/billing/redeem/preview", { title: "30 天专业套餐", note: "兑换后立即生效" })
    .answer("POST /api/billing/redeem", {})
    .answer("POST /api/workspace/active", {})
    .answer("POST /api/relay/revoke", {})
    .answer("POST /api/auth/registration-requirement", { inviteRequired: false })
    .answer("POST /api/auth/send-code", { devCode: "246810" })
    .answer("POST /api/auth/verify", { token: "t1", user });
}
