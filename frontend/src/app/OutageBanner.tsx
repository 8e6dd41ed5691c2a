import { useState } from "react";
import { outage } from "../account/outage";
import { useNetworkProxy } from "../desktop/networkProxy";
import { t } from "../i18n";
import { queries } from "../queries";
import { session } from "../session/session";
import { Banner } from "../ui/Banner";
import { Button } from "../ui/Button";
import { toast } from "../ui/toasts";
import { useWatched } from "../watched";
import { lookForService } from "./outages";

const shortestRetryMs = 600;

/** Speaks for all views while the account service can't be reached. The way out may be another connection. */
export function OutageBanner() {
  const offline = useWatched(outage);
  const signedIn = useWatched(session).current !== null;
  const { change, mode } = useNetworkProxy();
  const [busy, setBusy] = useState(false);
  if (!offline && !busy && !change.isPending) return null;

  const retry = async () => {
    setBusy(true);
    const pause = new Promise((resolve) => setTimeout(resolve, shortestRetryMs));
    // The banner goes by what comes of this.
    await Promise.allSettled([lookForService(), queries.refetchQueries({ type: "active" }), pause]);
    setBusy(false);
  };
  const next = mode === "system" ? "direct" : "system";
  const changeMode = () =>
    change.mutate(next, { onError: () => toast(t("outage.connectionFailed"), "danger") });
  return (
    <Banner text={t(signedIn ? "dash.offlineBanner" : "outage.signIn")}>
      <Button className="h-7" disabled={busy} busy={change.isPending} onClick={changeMode}>
        {t(next === "system" ? "outage.useProxy" : "outage.useNoProxy")}
      </Button>
      <Button className="h-7" busy={busy} onClick={() => void retry()}>
        {t("common.retry")}
      </Button>
    </Banner>
  );
}
