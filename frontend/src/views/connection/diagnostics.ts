import { originOf, routesOf } from "../../account/routes/rules";
import type { Measurement } from "../../account/routes/state";
import { appVersion } from "../../account/transport";
import { t } from "../../i18n";
import type { CodexDoctorSummary, RouteEntry, RouteState } from "../../native/contract";
import type { Run } from "./check";
import { checksOf, networkLine, type Verdict } from "./rules";

const words: Record<Verdict, string> = { ok: "通过", fail: "失败", warn: "未确认", pending: "未完成" };

export const routeName = ({ primary, name }: RouteEntry) => (primary ? t("conn.route.primaryName") : name);

/** The self-check as plain text, for those who help. */
export function diagnosticsOf(
  { atMs, facts, doctor }: Run,
  state: RouteState | null,
  measurements: Record<string, Measurement>,
): string {
  const manualId = state?.preferences?.manualId ?? null;
  const routes = state?.preferences ? routesOf(state.preferences) : [];
  const rawError = facts.completion?.rawError;
  return [
    "Korvel 连接自检",
    `版本: ${appVersion}`,
    `时间: ${new Date(atMs).toLocaleString("zh-CN")}`,
    "",
    ...checksOf(facts).map(({ name, verdict }) => `${t(name as "check.keyValid")}: ${words[verdict]}`),
    networkLine(facts),
    ...routes.map((route) => {
      const measured = measurements[originOf(route)];
      const latency = !measured ? "未测" : measured.ms === null ? "不可用" : `${measured.ms} ms`;
      const marks = [originOf(route) === state?.origin && "使用中", route.id === manualId && "已指定"].filter(
        Boolean,
      );
      return `  - ${routeName(route)} ${latency}${marks.length ? ` [${marks.join("] [")}]` : ""}`;
    }),
    `选路方式: ${manualId ? "手动指定" : "自动选优"}`,
    ...(rawError ? ["", "技术细节:", ...rawError.split("\n").map((line) => `  ${line}`)] : []),
    ...(doctor?.lines.length ? ["", headOf(doctor), ...doctor.lines] : []),
  ].join("\n");
}

function headOf({ source, codexVersion, schemaVersion }: CodexDoctorSummary) {
  const from = source === "app" ? "官方端内嵌" : source === "cli" ? "终端 CLI" : "未知来源";
  return `codex doctor(${from} ${codexVersion ?? "版本未知"} · report v${schemaVersion ?? "?"}):`;
}
