import type { FakeBridge } from "../../../test/fakeBridge";
import type { FakeService } from "../../../test/fakeService";

export default function fill(_: FakeBridge, service: FakeService) {
  service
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
    });
}
