import { call } from "../native";
import type { SpawnRemedy } from "../native/contract";
import { textOf } from "../problem";
import { korvelService } from "../service/control";

/** Whether Codex can work here for a phone, and if not, what helps. */
export interface Readiness {
  ok: boolean;
  reason: string | null;
  failureKind: "not_installed" | "not_working" | "relay_not_applied" | null;
  remedy: SpawnRemedy | null;
  codexPath: string | null;
}

export const serviceNeeded = "需要先开启服务，这台电脑才能接收手机任务。";

export async function checkReadiness(): Promise<Readiness> {
  const failed = (
    failureKind: Readiness["failureKind"],
    reason: string,
    more: Partial<Readiness> = {},
  ): Readiness => ({ ok: false, reason, failureKind, remedy: null, codexPath: null, ...more });
  try {
    const { paths, officialAppInstalled, remedy } = await call("list_codex_spawn_candidates");
    const [codexPath = null] = paths;
    if (!codexPath) {
      const reason = officialAppInstalled
        ? "已检测到 ChatGPT，但本机任务程序尚未准备就绪。请先打开一次 ChatGPT 并等待初始化完成。"
        : "未检测到可用的任务程序。Zelvo 需要本机装有 ChatGPT 或 Codex CLI。";
      return failed("not_installed", reason, { remedy });
    }
    if (!korvelService.isActive()) return failed("relay_not_applied", serviceNeeded, { codexPath });
    const { codex } = await call("dev_tools_status");
    if (!codex.applied)
      return failed("relay_not_applied", "本机配置未生效，请重新开启一次服务。", { codexPath });
    const problem = await call("zelvo_check_runner", { codexPath }).then(() => null, textOf);
    if (problem) return failed("not_working", problem, { codexPath });
    return { ok: true, reason: null, failureKind: null, remedy: null, codexPath };
  } catch {
    return failed("not_working", "无法检测本机任务程序，请稍后重试。");
  }
}
