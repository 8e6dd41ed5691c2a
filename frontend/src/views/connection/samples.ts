import type { FakeBridge } from "../../../test/fakeBridge";
import type { FakeService } from "../../../test/fakeService";

export default function fill(_: FakeBridge, service: FakeService) {
  service.answer("GET /api/status", () => ({
    indicator: "degraded",
    updatedAt: new Date().toISOString(),
    components: [
      { name: "Responses", state: "operational" },
      { name: "Images", state: "degraded" },
    ],
  }));
}
