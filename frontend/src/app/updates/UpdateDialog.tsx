import { useState } from "react";
import { t } from "../../i18n";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { Notice } from "../../ui/Notice";
import { Progress } from "../../ui/Progress";
import { useWatched } from "../../watched";
import { ReleaseNotes } from "./ReleaseNotes";
import { isSameOffer, notesWorthReading } from "./rules";
import { installUpdate, updates } from "./updates";

/** Shows the notes of the offered release, and installs exactly that release. */
export function UpdateDialog({ onClose }: { onClose: () => void }) {
  const { phase, offer, percent, failure, version } = useWatched(updates);
  const [read, setRead] = useState(offer);
  const running = phase === "downloading" || phase === "installing" || phase === "ready";
  const changed = !running && !isSameOffer(read, offer);
  const notes = read && notesWorthReading(read);
  if (!read) return null;
  return (
    <Dialog
      title={`Korvel · v${read.version}`}
      onClose={running ? undefined : onClose}
      actions={
        changed ? (
          <Button look="primary" onClick={() => (offer ? setRead(offer) : onClose())}>
            {t("update.readAgain")}
          </Button>
        ) : (
          <>
            <Button disabled={running} onClick={onClose}>
              {t("update.later")}
            </Button>
            <Button look="primary" data-first busy={running} onClick={() => installUpdate(read)}>
              {t("update.install")}
            </Button>
          </>
        )
      }
    >
      <p className="text-ink-faint">{t("update.current", { version })}</p>
      {notes && (
        <div tabIndex={0} className="my-4 max-h-60 overflow-y-auto rounded-lg bg-sunken px-4 py-3 text-ink">
          <ReleaseNotes text={notes} />
        </div>
      )}
      {running ? (
        <div className="mt-4">
          <p className="mb-2">
            {phase === "downloading" ? t("update.downloading", { percent }) : t("update.installing")}
          </p>
          <Progress label={t("update.install")} percent={phase === "downloading" ? percent : 100} />
        </div>
      ) : (
        <p className="mt-2">{t("update.restartWarning")}</p>
      )}
      {changed && (
        <Notice tone="warn" className="mt-4">
          {t("update.releaseChanged")}
        </Notice>
      )}
      {!changed && phase === "error" && failure && (
        <Notice tone="danger" className="mt-4">
          {failure}
        </Notice>
      )}
    </Dialog>
  );
}
