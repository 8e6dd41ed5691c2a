import { type ReactNode, useEffect, useState } from "react";
import { failureText } from "../account/reporter";
import { t } from "../i18n";
import { call } from "../native";
import { program } from "../shell";
import { Button } from "../ui/Button";
import { Notice } from "../ui/Notice";
import { FullWindow } from "./ErrorBoundary";

const reasons = {
  dmg: "installLoc.reason.dmg",
  translocated: "installLoc.reason.translocated",
  readonly: "installLoc.reason.readonly",
} as const;

/** Offers to move the application if it runs from a place where it can't update itself. */
export function InstallLocation({ children }: { children: ReactNode }) {
  const [reason, setReason] = useState<keyof typeof reasons | null>(null);
  const [moving, setMoving] = useState(false);
  const [failure, setFailure] = useState<string>();

  useEffect(() => {
    call("check_install_location").then(
      (place) => !place.ok && setReason(place.reason),
      () => {
        // Ignore failures: if the location isn't known, don't offer to move the application.
      },
    );
  }, []);

  const move = async () => {
    setMoving(true);
    try {
      await call("relocate_to_applications");
      await program.exit(0);
    } catch (error) {
      setFailure(failureText(error, "installLocation.move"));
      setMoving(false);
    }
  };

  if (!reason) return children;
  return (
    <FullWindow
      title={t("installLoc.title")}
      text={
        <>
          {t(reasons[reason])}
          {failure && (
            <Notice tone="danger" className="mt-4 text-left">
              {failure}
            </Notice>
          )}
        </>
      }
    >
      <Button disabled={moving} onClick={() => setReason(null)}>
        {t("installLoc.later")}
      </Button>
      <Button look="primary" busy={moving} onClick={move}>
        {t("installLoc.move")}
      </Button>
    </FullWindow>
  );
}
