import type { FakeBridge } from "../../../test/fakeBridge";
import type { FakeService } from "../../../test/fakeService";

/** Makes `bridge` and `service` answer like those of a computer that waits for the user's phone. */
export default function fill(bridge: FakeBridge, service: FakeService) {
  const addr = { id: "9f2c41d07be8a3", direct: ["192.168.1.20:50412"] };
  let running = false;
  const projects = [
    { name: "网上商店", path: "/home/me/shop", trustLevel: "trusted" },
    { name: "公司网站", path: "/home/me/website", trustLevel: null },
  ];
  const paths = ["/home/me/.local/bin/codex"];
  bridge
    .answer("list_codex_spawn_candidates", () => ({ paths, officialAppInstalled: null, remedy: null }))
    .answer("dev_tools_status", () => ({ codex: { installed: true, applied: true } }))
    .answer("zelvo_check_runner", () => null)
    .answer("list_codex_projects", () => projects)
    .answer("zelvo_scratch_root", () => "/home/me/Documents/Codex")
    .answer("canonicalize_existing_dir", ({ path }) => path)
    .answer("zelvo_stop_all_runners", () => null)
    .answer("zelvo_store_initialize", () => ({ schemaVersion: 8, path: "" }))
    .answer("zelvo_reconcile_after_restart", () => 0)
    .answer("zelvo_dispatchable_operations", () => [])
    .answer("zelvo_recoverable_operations", () => [])
    .answer("zelvo_claim_notifications", () => [])
    .answer("zelvo_diagnostics", () => ({
      schemaVersion: 8,
      integrity: "ok",
      databaseBytes: 86_016,
      walBytes: 0,
      threadCount: 3,
      pendingApprovals: 0,
      blockedQueues: 0,
      operationStates: { succeeded: 7 },
      ownershipStates: { idle: 3 },
      notificationStates: {},
    }))
    .answer("p2p_start", () => {
      running = true;
      return { addr, endpointId: addr.id };
    })
    .answer("p2p_stop", () => {
      running = false;
      return null;
    })
    .answer("p2p_sync_grants", ({ phones }) => phones.length)
    .answer("p2p_status", () => ({
      running,
      endpointId: running ? addr.id : null,
      connectedCount: 0,
      authorizedCount: running ? 1 : 0,
      grantsUsable: running,
      grantsStaleInMs: running ? 86_400_000 : null,
      addr: running ? addr : null,
      profile: running
        ? {
            udp_v4: true,
            udp_v6: false,
            mapping_varies: null,
            has_global_v6: false,
            preferred_relay: null,
            relay_latency_ms: null,
          }
        : null,
      sessions: [],
    }));
  service
    .answer("GET /api/remote/pairings", [
      {
        id: "pair-1",
        label: "小林的手机",
        phoneDeviceId: "phone-5f1c09d2e7",
        lastSeenAt: "2026-12-24T09:30:00Z",
      },
    ])
    .answer("POST /api/remote/pairings/code", () => ({
      code: "7KQ2-M4XD",
      expiresAt: Date.now() + 300_000,
    }))
    .answer("DELETE /api/remote/pairings", { revoked: true })
    .answer("GET /api/remote/p2p/authorized-phones", [
      { endpointId: "c0ffee", label: "小林的手机", phoneDeviceId: "phone-5f1c09d2e7" },
    ])
    .answer("POST /api/remote/p2p/desktop-addr", {})
    .answer("POST /api/remote/p2p/telemetry", {});
}
