import { Check, CircleDashed, Copy, RotateCw, TriangleAlert, X } from "lucide-react";
import { routes } from "../../account/routes/client";
import { useNetworkProxy } from "../../desktop/networkProxy";
import { type Text, t } from "../../i18n";
import { openView } from "../../navigation";
import { korvelService } from "../../service/control";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { classes } from "../../ui/classes";
import { copyText } from "../../ui/copy";
import { Notice } from "../../ui/Notice";
import { ReservedSpace } from "../../ui/ReservedSpace";
import { SegmentedControl } from "../../ui/SegmentedControl";
import { useWatched } from "../../watched";
import { useSelfCheck } from "./check";
import { diagnosticsOf } from "./diagnostics";
import {
  type Check as CheckResult,
  checksOf,
  coverageOf,
  networkLine,
  pacDiverges,
  type Verdict,
} from "./rules";

const looks: Record<Verdict, { colours: string; icon: React.ReactNode }> = {
  ok: { colours: "bg-accent-soft text-accent", icon: <Check size={14} aria-hidden /> },
  fail: { colours: "bg-danger-soft text-danger", icon: <X size={14} aria-hidden /> },
  warn: { colours: "bg-warn-soft text-warn", icon: <TriangleAlert size={13} aria-hidden /> },
  pending: {
    colours: "text-ink-faint",
    icon: <CircleDashed size={16} aria-hidden className="animate-spin" />,
  },
};

/** Returns the text for `key`. The cast tells TypeScript that the text has no placeholders to fill in. */
const plain = (key: Text) => t(key as "check.title");

export function CheckCard() {
  const { run, start, refreshKey } = useSelfCheck();
  const { facts, busy } = run;
  const { phase, failure } = useWatched(korvelService.state);
  // Why Korvel's service has just failed to start. Shown instead of the advice to start the service.
  const refused =
    phase === "error" && failure?.during === "starting" && !failure.offline ? failure.text : null;
  const checks = checksOf(facts);
  const coverage = coverageOf(facts);
  const detour = checks.some(({ why }) => why === "check.configDetour") && facts.detour;
  const copy = () => {
    const { state, measurements } = routes.view.get();
    void copyText(diagnosticsOf(run, state, measurements), t("check.copied"), t("check.copyFailed"));
  };
  return (
    <Card
      title={t("check.title")}
      action={
        <div className="flex gap-2">
          <Button look="quiet" icon={<Copy size={15} aria-hidden />} disabled={busy} onClick={copy}>
            {t("check.copyDiagnostics")}
          </Button>
          <Button icon={<RotateCw size={15} aria-hidden />} busy={busy} onClick={() => void start()}>
            {t("check.rerun")}
          </Button>
        </div>
      }
    >
      <ReservedSpace heightKey="check" temporary={busy}>
        <div className="min-h-10.5">
          <Result checks={checks} busy={busy} />
        </div>
        <ul className="mt-4 flex flex-col gap-3">
          {checks.map(({ name, verdict, why }) => (
            <li key={name} className="flex items-start gap-3">
              <span
                role="img"
                aria-label={t(`check.verdict.${verdict}`)}
                className={classes(
                  "mt-0.25 grid size-5 shrink-0 place-items-center rounded-full",
                  looks[verdict].colours,
                )}
              >
                {looks[verdict].icon}
              </span>
              <div className="min-w-0 flex-1">
                {plain(name)}
                {why && (
                  <div className="text-sm text-ink-soft">
                    {why === "check.configNotOurs" && refused
                      ? t("provision.failed", { error: refused })
                      : plain(why)}
                  </div>
                )}
              </div>
              {why === "check.keyInvalid" && (
                <Button disabled={busy} onClick={refreshKey}>
                  {t("check.refreshKey")}
                </Button>
              )}
              {(why === "check.configUnreadable" || (why === "check.configNotOurs" && refused)) && (
                <Button onClick={() => openView("codexconfig")}>{t("service.config")}</Button>
              )}
            </li>
          ))}
        </ul>
        {detour && (
          <Notice tone="danger" className="mt-4">
            <strong className="font-medium">{t("check.detourTitle")}</strong>
            <p>{t("check.detourDesc", { file: detour.file })}</p>
            <div className="mt-1 flex items-center gap-3">
              <code className="min-w-0 flex-1 font-mono break-all select-text">{detour.line}</code>
              <Button onClick={() => void copyText(detour.line)}>{t("common.copy")}</Button>
            </div>
          </Notice>
        )}
        {run.failure && (
          <Notice tone="danger" className="mt-4">
            {run.failure}
          </Notice>
        )}
        <hr className="my-4 border-line" />
        <p className="min-h-5 text-sm text-ink-faint">{coverage && plain(coverage)}</p>
        <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2 text-sm text-ink-faint">
          {facts.systemProxy === undefined ? t("common.loading") : networkLine(facts)}
          <ProxyChoice />
        </div>
        {pacDiverges(facts) && (
          <Notice className="mt-3">
            <strong className="font-medium">{t("check.pacDivergeTitle")}</strong>
            <p>{t("check.pacDivergeDesc")}</p>
          </Notice>
        )}
      </ReservedSpace>
    </Card>
  );
}

function Result({ checks, busy }: { checks: CheckResult[]; busy: boolean }) {
  const number = (verdict: Verdict) => checks.filter((check) => check.verdict === verdict).length;
  if (busy) return <p className="text-ink-soft">{t("check.running")}</p>;
  if (number("fail"))
    return <p className="font-medium text-danger">{t("check.problems", { count: number("fail") })}</p>;
  if (number("warn") + number("pending"))
    return (
      <p className="font-medium text-warn">
        {t("check.unsure", { count: number("warn") + number("pending") })}
      </p>
    );
  return (
    <div>
      <p className="font-medium text-accent">{t("check.allGood")}</p>
      <p className="text-sm text-ink-soft">{t("check.allGoodButStuck")}</p>
    </div>
  );
}

/**
 * Lets the user choose between direct connections and the system's proxy. The settings offer this choice as
 * well. It is repeated here because a wrong choice can make the self-check fail.
 */
function ProxyChoice() {
  const { query, change, mode } = useNetworkProxy();
  if (!mode) return t(query.error ? "settings.networkProxy.unavailable" : "settings.networkProxy.loading");
  return (
    <SegmentedControl
      label={t("settings.networkProxy.title")}
      value={change.isPending ? change.variables : mode}
      onChange={(next) => !change.isPending && next !== mode && change.mutate(next)}
      options={[
        { value: "direct", label: t("settings.networkProxy.unused") },
        { value: "system", label: t("settings.networkProxy.used") },
      ]}
    />
  );
}
