import { t } from "../i18n";
import { call } from "../native";
import type { SpawnRemedy } from "../native/contract";
import { textOf } from "../problem";
import { korvelService } from "../service/control";

/** Whether Codex can work for phones on this computer, and if not, why and what helps. */
export interface Readiness {
  ok: boolean;
  reason: string | null;
  failureKind: "not_installed" | "not_working" | "relay_not_applied" | null;
  remedy: SpawnRemedy | null;
  codexPath: string | null;
}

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
      const reason = t(officialAppInstalled ? "zelvo.ready.openFirst" : "zelvo.ready.noCodex");
      return failed("not_installed", reason, { remedy });
    }
    if (!korvelService.isActive())
      return failed("relay_not_applied", t("zelvo.ready.serviceNeeded"), { codexPath });
    const { codex } = await call("dev_tools_status");
    if (!codex.applied) return failed("relay_not_applied", t("zelvo.ready.notApplied"), { codexPath });
    const problem = await call("zelvo_check_runner", { codexPath }).then(() => null, textOf);
    if (problem) return failed("not_working", problem, { codexPath });
    return { ok: true, reason: null, failureKind: null, remedy: null, codexPath };
  } catch {
    return failed("not_working", t("zelvo.ready.unknown"));
  }
}
