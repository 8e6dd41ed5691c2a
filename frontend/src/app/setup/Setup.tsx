import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { InstallDialog } from "../../codex/InstallDialog";
import { codexAppQuery } from "../../codex/restart";
import { codexCliQuery, useCodex } from "../../codex/target";
import { t } from "../../i18n";
import { textOf } from "../../problem";
import { queries } from "../../queries";
import { Button } from "../../ui/Button";
import { Notice } from "../../ui/Notice";
import { ask } from "../../ui/questions";
import { Loading } from "../../ui/states";
import { pause } from "../../waiting";
import { StoredText, useWatched, Watched } from "../../watched";
import { FullWindow } from "../ErrorBoundary";

const ready = new StoredText("korvel.envReady", "");
/**
 * True once the user has skipped the setup page or signed in. The page then stays hidden until Korvel
 * restarts.
 */
export const setupPassed = new Watched(false);

export function useSetup() {
  const isReady = useWatched(ready) === "1";
  return !useWatched(setupPassed) && !isReady;
}

/**
 * The page shows for at least this long that it is looking for Codex. Otherwise, a quick check would look as
 * if nothing had happened.
 */
const shortestCheckMs = 2_200;

/** The first page that a new user sees. Shows whether Codex is installed, and offers to install it. */
export function Setup() {
  const { host, codex } = useCodex();
  const failure = [useQuery(codexAppQuery).error, useQuery(codexCliQuery).error].find(Boolean);
  const [checking, setChecking] = useState(false);
  const [checked, setChecked] = useState(false);
  const [installing, setInstalling] = useState(false);

  const check = async () => {
    setChecking(true);
    await Promise.all([
      queries.refetchQueries(codexAppQuery),
      queries.refetchQueries(codexCliQuery),
      pause(shortestCheckMs),
    ]);
    setChecking(false);
    setChecked(true);
  };
  const skip = async () => {
    const question = { title: t("env.skipModal.title"), text: t("env.skipModal.text") };
    if (await ask({ ...question, yes: t("env.skipToLogin") })) setupPassed.set(true);
  };

  if (codex?.installed)
    return (
      <FullWindow
        key="ready" // A new element, so that its button gets the focus.
        title={t("env.ready.headline")}
        text={t(host === "cli" ? "env.ready.cliSub" : "env.ready.sub")}
      >
        <Button look="primary" autoFocus onClick={() => ready.set("1")}>
          {t("env.start")}
        </Button>
      </FullWindow>
    );
  if (!codex && !failure) return <Loading text={t("env.detecting")} />;
  return (
    <FullWindow
      title={t(failure ? "env.error.headline" : "env.unsupported.headline")}
      text={
        <>
          {failure ? textOf(failure) : t("env.unsupported.sub")}
          {checked && !checking && (
            <Notice tone="warn" className="mt-4 text-left">
              {t(failure ? "env.recheckFailed" : "env.stillNotFound")}
            </Notice>
          )}
        </>
      }
    >
      <Button look="quiet" disabled={checking} onClick={() => void skip()}>
        {t("env.skipToLogin")}
      </Button>
      <Button busy={checking} onClick={() => void check()}>
        {t("env.recheck")}
      </Button>
      <Button look="primary" disabled={checking} onClick={() => setInstalling(true)}>
        {t("env.installNow")}
      </Button>
      {installing && <InstallDialog onClose={() => setInstalling(false)} />}
    </FullWindow>
  );
}
