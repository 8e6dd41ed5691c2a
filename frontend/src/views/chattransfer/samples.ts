import type { FakeBridge } from "../../../test/fakeBridge";
import type { ArchiveItem, TransferThread } from "../../native/contract";

const day = 86_400_000;

const sampleThreads: TransferThread[] = (
  [
    ["t1", "把登录页改成两步验证", 1_840_000, "云杉商城"],
    ["t2", "修复订单导出的乱码", 620_000, "云杉商城"],
    ["t3", "写一个整理照片的脚本", 48_000, null],
  ] as const
).map(([id, title, bytes, projectName], index) => ({
  id,
  title,
  bytes,
  projectName,
  preview: title,
  codexVersion: "0.177.3",
  historyMode: "legacy",
  updatedAt: Date.now() - index * day,
  recencyAt: Date.now() - index * day,
  groupKind: projectName ? ("project" as const) : ("temporary" as const),
  groupCwd: projectName ? "/home/me/shop" : "__codex_temporary__",
  groupDisplayCwd: projectName ? "~/shop" : null,
  projectOrder: projectName ? 0 : null,
}));

const archived = (
  id: string,
  title: string | null,
  bytes: number,
  memory: ArchiveItem["memory"],
): ArchiveItem => ({
  id,
  title,
  bytes,
  memory,
  path: `/home/me/.codex/archived_sessions/${id}.jsonl`,
  lastActiveMs: Date.now() - 40 * day,
});

export default function fill(bridge: FakeBridge) {
  let offers = 0;
  const offer = (conversationCount: number) => ({
    sessionId: `s${++offers}`,
    conversationCount,
    totalBytes: 2_400_000,
    expiresAt: Date.now() + 600_000,
    qrPayload: JSON.stringify({
      accountId: "u1",
      endpoints: ["http://192.168.1.20:50123"],
      expiresAt: 1_772_863_509_120,
      kind: "korvel-chat-transfer-send",
      password: "0123456789abcdef".repeat(4),
      sessionId: "0123456789abcdef".repeat(2),
      token: "fedcba9876543210".repeat(4),
      version: 1,
    }),
  });
  const projects = [
    {
      cwd: "/home/me/shop",
      displayCwd: "~/shop",
      kind: "project" as const,
      projectName: "云杉商城",
      exists: true,
      totalBytes: 9_400_000,
      sessions: [
        archived("a1", "第一版购物车", 6_300_000, "merged"),
        archived("a2", "试试新的支付接口", 3_100_000, "pending"),
      ],
    },
    {
      cwd: "/home/me/old",
      displayCwd: "~/old",
      kind: "project" as const,
      projectName: "旧官网",
      exists: false,
      totalBytes: 820_000,
      sessions: [archived("a3", null, 820_000, "not_extracted")],
    },
  ];
  bridge
    .answer("list_codex_transfer_threads", () => sampleThreads)
    .answer("start_codex_chat_transfer", ({ threadIds }) => offer(threadIds.length))
    .answer("start_codex_chat_receive", () => offer(0))
    .answer("codex_chat_transfer_status", () => ({
      status: "waiting",
      completed: 0,
      total: 0,
      expiresAt: Date.now() + 600_000,
    }))
    .answer("cancel_codex_chat_transfer", () => true)
    .answer("cancel_codex_cleanup", () => null)
    .answer("scan_codex_archives", () => ({
      projects,
      totalCount: 3,
      totalBytes: 10_220_000,
      env: {
        ready: true,
        codexBin: "/home/me/.local/bin/codex",
        codexBundled: false,
        codexVersion: "codex-cli 0.177.3",
        versionOk: true,
        minVersion: "0.147.0",
        notice: null,
        archiveDir: "/home/me/.codex/archived_sessions",
        archiveReadable: true,
      },
    }));
}
