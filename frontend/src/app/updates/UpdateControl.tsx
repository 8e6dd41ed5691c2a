import { ArrowDownToLine } from "lucide-react";
import { useState } from "react";
import { t } from "../../i18n";
import { Button } from "../../ui/Button";
import { useWatched } from "../../watched";
import { deployment } from "../../deployment";
import { openAddress } from "../../desktop/openAddress";
import { FullWindow } from "../ErrorBoundary";
import { UpdateDialog } from "./UpdateDialog";
import { checkForUpdate, updates } from "./updates";

/** The button for an available update, at the top of every view. */
export function UpdateControl() {
  const { phase, offer, percent } = useWatched(updates);
  const [open, setOpen] = useState(false);
  if (!offer) return null;
  return (
    <>
      <Button icon={<ArrowDownToLine size={15} aria-hidden />} onClick={() => setOpen(true)}>
        {phase === "downloading"
          ? t("update.downloading", { percent })
          : t("update.available", { version: offer.version })}
      </Button>
      {open && <UpdateDialog onClose={() => setOpen(false)} />}
    </>
  );
}

/**
 * Replaces the whole page if the account service no longer supports this version of Korvel, so that the user
 * has to update.
 */
export function ForcedUpdate() {
  const { phase, offer, version, failure } = useWatched(updates);
  const [open, setOpen] = useState(false);
  return (
    <FullWindow title={t("update.required.title")} text={t("update.required.text", { version })}>
      {offer ? (
        <Button look="primary" onClick={() => setOpen(true)}>
          {t("update.available", { version: offer.version })}
        </Button>
      ) : (
        <>
          <Button onClick={() => openAddress(deployment.website)}>{t("update.website")}</Button>
          <Button look="primary" busy={phase === "checking"} onClick={() => checkForUpdate({ asked: true })}>
            {t("update.check")}
          </Button>
        </>
      )}
      {!open && failure && <p className="w-full text-danger">{failure}</p>}
      {open && <UpdateDialog onClose={() => setOpen(false)} />}
    </FullWindow>
  );
}
