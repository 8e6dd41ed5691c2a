import { useState } from "react";
import { deployment } from "../deployment";
import { t } from "../i18n";
import mark from "../images/logo-mark.svg";
import { openAddress } from "../desktop/openAddress";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";
import { useWatched } from "../watched";
import { UpdateDialog } from "./updates/UpdateDialog";
import { checkForUpdate, updates } from "./updates/updates";

export function AboutDialog({ onClose }: { onClose: () => void }) {
  const { phase, offer, version, failure } = useWatched(updates);
  const [updating, setUpdating] = useState(false);
  const state = {
    checking: t("update.checking"),
    uptodate: t("update.uptodate"),
    error: failure,
    idle: null,
    available: t("update.found"),
    downloading: t("update.installing"),
    installing: t("update.installing"),
    ready: t("update.installing"),
  }[phase];
  return (
    <Dialog
      title={t("menu.about")}
      onClose={onClose}
      actions={
        <>
          <Button onClick={() => openAddress(deployment.website)}>{t("about.website")}</Button>
          <Button
            look="primary"
            data-first
            busy={phase === "checking"}
            onClick={() => (offer ? setUpdating(true) : void checkForUpdate({ asked: true }))}
          >
            {offer ? t("update.available", { version: offer.version }) : t("update.check")}
          </Button>
        </>
      }
    >
      <div className="flex items-center gap-4 py-2">
        <img src={mark} alt="" className="size-14" />
        <div>
          <div className="font-brand text-xl font-bold text-ink">Korvel</div>
          <div className="tabular-nums">{t("about.version", { version })}</div>
        </div>
      </div>
      <p className="mt-2">{t("about.text")}</p>
      <p role="status" className="mt-3 min-h-5.5 text-ink-faint">
        {state}
      </p>
      {updating && <UpdateDialog onClose={() => setUpdating(false)} />}
    </Dialog>
  );
}
