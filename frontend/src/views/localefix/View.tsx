import { useEffect, useState } from "react";
import { failureText } from "../../account/reporter";
import { originInUse } from "../../account/routes/state";
import { knownText, t } from "../../i18n";
import { call, on } from "../../native";
import type { LocaleFixOutcome, LocaleFixStage } from "../../native/contract";
import { useLeaveGuard } from "../../navigation";
import { deviceId } from "../../session/device";
import { session } from "../../session/session";
import { Button } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Dialog } from "../../ui/Dialog";
import { Notice, type Tone } from "../../ui/Notice";
import { Page } from "../../ui/Page";
import { ask } from "../../ui/questions";
import { Spinner } from "../../ui/Spinner";

const warnings = [
  ...["foreign_proxy", "network_reachable", "proxy_software", "virtual_network"],
  ...["preflight_unknown", "no_traffic"],
];

/** Returns the message about an attempt to repair the language of ChatGPT's window, and how serious it is. */
function verdict({ ok, reason, systemProxyReason }: LocaleFixOutcome): { text: string; tone: Tone } {
  if (ok) return { text: t("netproxy.result.ok"), tone: "accent" };
  const code = (reason === "proxy_not_applied" && systemProxyReason) || reason || "unknown";
  return {
    text: knownText(`netproxy.result.${code}`) ?? t("netproxy.result.unknown"),
    tone: code === "not_installed" ? "neutral" : warnings.includes(code) ? "warn" : "danger",
  };
}

/** Makes the ChatGPT application show its Chinese interface again. */
export default function LocaleFix() {
  const [stage, setStage] = useState<LocaleFixStage | null>(null);
  const [outcome, setOutcome] = useState<LocaleFixOutcome | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const running = stage !== null;
  useEffect(() => on("codex-locale-fix", (event) => setStage((now) => now && event.stage)), []);
  useLeaveGuard({ busy: running || outcome?.awaitingConfirmation === true });

  const run = async (acknowledgedPreflightReason: string | null = null) => {
    const { current } = session.get();
    if (!current) return setFailure(t("netproxy.needLogin"));
    setStage("checking");
    setOutcome(null);
    setFailure(null);
    try {
      const config = {
        wsBase: `${originInUse().replace(/^http/, "ws")}/remote-ws`,
        authToken: current.token,
        deviceId: await deviceId(),
      };
      setOutcome(await call("fix_codex_locale", { config, acknowledgedPreflightReason }));
    } catch (error) {
      setFailure(failureText(error, "localefix"));
    } finally {
      setStage(null);
    }
  };
  const begin = async () => {
    const sure = await ask({
      title: t("netproxy.confirm.title"),
      text: (
        <>
          <p>{t("netproxy.confirm.body")}</p>
          <ul role="none" className="mt-2 list-disc pl-5">
            <li>{t("netproxy.confirm.cost1")}</li>
            <li>{t("netproxy.confirm.cost2")}</li>
          </ul>
        </>
      ),
      yes: t("netproxy.confirm.ok"),
    });
    if (sure) await run();
  };
  const finish = async (then?: () => Promise<void>) => {
    try {
      await call("finish_codex_locale_fix");
    } catch (error) {
      return setFailure(failureText(error, "localefix"));
    }
    setOutcome((now) => now && { ...now, awaitingConfirmation: false });
    await then?.();
  };

  const result = outcome && verdict(outcome);
  return (
    <Page title={t("netproxy.title")} intro={t("netproxy.intro")}>
      <Card>
        <div className="flex min-h-8 items-center justify-between gap-4">
          <p role="status" className="flex items-center gap-2">
            {running && <Spinner />}
            {running ? t(`netproxy.stage.${stage}`) : t("netproxy.about")}
          </p>
          <Button look="primary" busy={running} onClick={() => void begin()}>
            {t("netproxy.start")}
          </Button>
        </div>
        {failure && (
          <Notice tone="danger" className="mt-4">
            {failure}
          </Notice>
        )}
        {result && !outcome.awaitingConfirmation && (
          <Notice
            tone={result.tone}
            className="mt-4"
            action={
              outcome.canOverride &&
              outcome.systemProxyReason && (
                <Button onClick={() => void run(outcome.systemProxyReason)}>
                  {t("netproxy.result.runAnyway")}
                </Button>
              )
            }
          >
            {result.text}
            {outcome.detected.map(({ kind, name }) => (
              <div key={kind + name} className="text-sm">
                {knownText(`netproxy.found.${kind}`) ?? t("netproxy.found.unknown")}
                {name && `：${name}`}
              </div>
            ))}
          </Notice>
        )}
      </Card>
      {outcome?.awaitingConfirmation && (
        <Dialog
          title={t("feature.localeAwaiting")}
          actions={
            <>
              <Button disabled={running} onClick={() => void finish(run)}>
                {t("common.retry")}
              </Button>
              <Button look="primary" data-first disabled={running} onClick={() => void finish()}>
                {t("common.close")}
              </Button>
            </>
          }
        >
          {t("feature.localeAwaitingBody")}
          {failure && (
            <Notice tone="danger" className="mt-4">
              {failure}
            </Notice>
          )}
        </Dialog>
      )}
    </Page>
  );
}

declare module "../../navigation" {
  interface Views {
    localefix: true;
  }
}
