import type { FakeBridge } from "../../../test/fakeBridge";
import type { FakeService } from "../../../test/fakeService";

export default function fill(_: FakeBridge, service: FakeService) {
  service.answer("GET /api/announcements", {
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
  });
}
