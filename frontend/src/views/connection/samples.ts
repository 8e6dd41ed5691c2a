import type { FakeBridge } from "../../../test/fakeBridge";
import type { FakeService } from "../../../test/fakeService";

export default function fill(bridge: FakeBridge, service: FakeService) {
  bridge.answer("codex_legacy_thread_count", () => ({ active: 12, archived: 3 }));
  service.answer("GET /api/status", () => ({
    indicator: "degraded",
    updatedAt: new Date().toISOString(),
    components: [
      { name: "Responses", state: "operational" },
      { name: "Images", state: "degraded" },
    ],
  }));
}
