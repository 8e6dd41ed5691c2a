import type { FakeBridge } from "../../../test/fakeBridge";
import type { FakeService } from "../../../test/fakeService";

export default function fill(_: FakeBridge, service: FakeService) {
  service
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
    });
}
