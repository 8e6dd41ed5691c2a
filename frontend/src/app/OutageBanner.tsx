import { useState } from "react";
import { outage } from "../account/outage";
import { useNetworkProxy } from "../desktop/networkProxy";
import { t } from "../i18n";
import type { Mode } from "../native/contract";
import { queries } from "../queries";
import { session } from "../session/session";
import { Banner } from "../ui/Banner";
import { Button } from "../ui/Button";
import { toast } from "../ui/toasts";
import { useWatched } from "../watched";
import { lookForService } from "./outages";
import { pause } from "../waiting";

const shortestRetryMs = 600;

/**
 * Tells the user about an outage of the account service, for all views. Offers to connect with or without the
 * system's proxy instead, because that may help.
 */
export function OutageBanner() {
  const offline = useWatched(outage);
  const signedIn = useWatched(session).current !== null;
  const { query, change, mode } = useNetworkProxy();
  const [busy, setBusy] = useState(false);

  const choose = (next: Mode) => ({
    busy: change.isPending && change.variables === next,
    disabled: busy || change.isPending,
    onClick: () =>
      change.mutate(next, {
        onSuccess: () => void queries.refetchQueries({ type: "active" }),
        onError: () => toast(t("settings.networkProxy.saveFailed"), "danger"),
      }),
  });
  if (query.error && !mode)
    return (
      <Banner text={t("outage.connectionUnknown")}>
        <Button className="h-7" {...choose("direct")}>
          {t("settings.networkProxy.unused")}
        </Button>
        <Button className="h-7" {...choose("system")}>
          {t("settings.networkProxy.used")}
        </Button>
      </Banner>
    );
  if (!offline && !busy && !change.isPending) return null;

  const retry = async () => {
    setBusy(true);
    // These requests update `outage`, which decides whether the banner stays.
    await Promise.allSettled([
      lookForService(),
      queries.refetchQueries({ type: "active" }),
      pause(shortestRetryMs),
    ]);
    setBusy(false);
  };
  const viaProxy = mode === "system";
  return (
    <Banner text={t(signedIn ? "dash.offlineBanner" : "outage.signIn")}>
      <Button className="h-7" {...choose(viaProxy ? "direct" : "system")}>
        {t(viaProxy ? "settings.networkProxy.unused" : "settings.networkProxy.used")}
      </Button>
      <Button className="h-7" busy={busy} onClick={() => void retry()}>
        {t("common.retry")}
      </Button>
    </Banner>
  );
}
