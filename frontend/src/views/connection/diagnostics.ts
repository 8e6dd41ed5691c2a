import { originOf, routesOf } from "../../account/routes/rules";
import type { Measurement } from "../../account/routes/state";
import { appVersion } from "../../account/transport";
import { knownText, t } from "../../i18n";
import type { CodexDoctorSummary, RouteEntry, RouteState } from "../../native/contract";
import type { Run } from "./check";
import { checksOf, networkLine } from "./rules";

export const routeName = ({ primary, name }: RouteEntry) => (primary ? t("conn.route.primaryName") : name);

/** Returns the results of the self-check as plain text, which the user can send to the support team. */
export function diagnosticsOf(
  { atMs, facts, doctor }: Run,
  state: RouteState | null,
  measurements: Record<string, Measurement>,
): string {
  const manualId = state?.preferences?.manualId ?? null;
  const routes = state?.preferences ? routesOf(state.preferences) : [];
  const rawError = facts.completion?.rawError;
  return [
    t("check.report", { version: appVersion, time: new Date(atMs).toLocaleString("zh-CN") }),
    "",
    ...checksOf(facts).map(
      ({ name, verdict }) => `${t(name as "check.keyValid")}: ${t(`check.verdict.${verdict}`)}`,
    ),
    networkLine(facts),
    ...routes.map((route) => {
      const measured = measurements[originOf(route)];
      const latency = !measured
        ? t("check.report.notMeasured")
        : measured.ms === null
          ? t("check.report.noAnswer")
          : `${measured.ms} ms`;
      const inUse = originOf(route) === state?.origin ? t("check.report.inUse") : "";
      const chosen = route.id === manualId ? t("check.report.chosen") : "";
      return `  - ${routeName(route)} ${latency}${inUse}${chosen}`;
    }),
    t(manualId ? "check.report.manual" : "check.report.automatic"),
    ...(rawError ? ["", t("check.report.details"), ...rawError.split("\n").map((line) => `  ${line}`)] : []),
    ...(doctor?.lines.length ? ["", headOf(doctor), ...doctor.lines] : []),
  ].join("\n");
}

function headOf({ source, codexVersion, schemaVersion }: CodexDoctorSummary) {
  const from = knownText(`check.doctor.${source}`) ?? t("check.doctor.unknown");
  const version = codexVersion ?? t("check.doctor.noVersion");
  return `codex doctor(${from} ${version} · report v${schemaVersion ?? "?"}):`;
}
