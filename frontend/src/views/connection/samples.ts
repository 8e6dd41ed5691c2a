import type { FakeBridge } from "../../../test/fakeBridge";
import type { FakeService } from "../../../test/fakeService";
import type { ProxyProbeResult } from "../../native/contract";

/** The result of a test request that went well. */
export const probe: ProxyProbeResult = {
  proxyRunning: true,
  localUnreachable: false,
  status: 200,
  failure: null,
  gate: null,
  errorType: null,
  detail: null,
  requestId: null,
  rawError: null,
};

export default function fill(bridge: FakeBridge, service: FakeService) {
  bridge.answer("codex_legacy_thread_count", () => ({ active: 12, archived: 3 }));
  bridge.answer("probe_relay_via_proxy", () => probe);
  service.answer("GET /api/status", () => ({
    indicator: "degraded",
    updatedAt: new Date().toISOString(),
    components: [
      { name: "Responses", state: "operational" },
      { name: "Images", state: "degraded" },
    ],
  }));
}
