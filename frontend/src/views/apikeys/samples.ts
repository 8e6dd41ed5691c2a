import type { FakeBridge } from "../../../test/fakeBridge";
import type { FakeService } from "../../../test/fakeService";

export default function fill(_: FakeBridge, service: FakeService) {
  service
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
    .answer("DELETE /api/relay/api-keys/k1", {});
}
