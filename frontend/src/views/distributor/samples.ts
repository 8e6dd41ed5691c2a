import type { FakeBridge } from "../../../test/fakeBridge";
import type { FakeService } from "../../../test/fakeService";

export default function fill(_: FakeBridge, service: FakeService) {
  service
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
    .answer("GET /api/distributor/settlements", { settlements: [] });
}
