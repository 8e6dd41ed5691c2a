import { useMutation, useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { request } from "../account/client";
import { t } from "../i18n";
import { textOf } from "../problem";
import { queries } from "../queries";
import { session } from "../session/session";
import { Banner } from "../ui/Banner";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";
import { toast } from "../ui/toasts";
import { useWatched } from "../watched";

/**
 * The fallback channel: another model answers free of charge while ChatGPT's service is down, if the user
 * agrees.
 */
export interface FallbackState {
  available: boolean;
  /** Identifies the current outage of ChatGPT's service. */
  epoch: string | null;
  consented: boolean;
  model: string;
  /** The account service has ignored the user's choice, because it was about an earlier outage. */
  stale?: boolean;
}

const everyMs = 60_000;

/** Offers the fallback channel once for each outage, then shows a banner until the outage is over. */
export function FallbackChannel() {
  const userId = useWatched(session).current?.user.id;
  const queryKey = ["fallback-channel", userId];
  const { data: state } = useQuery({
    queryKey,
    queryFn: () => request<FallbackState>("GET", "/api/gateway/fallback"),
    refetchInterval: everyMs,
    refetchOnWindowFocus: "always",
  });
  const [dismissed, setDismissed] = useState<string | null>(null);
  const epoch = state?.epoch ?? null;
  const choice = useMutation({
    mutationFn: (accept: boolean) =>
      request<FallbackState>("POST", "/api/gateway/fallback", { body: { accept, epoch } }),
    // If the user declines the fallback channel, close the dialog without waiting for the account service. The
    // service may be unreachable, and the dialog covers the banner that offers another way to connect.
    onMutate: (accept) => accept || setDismissed(epoch),
    onSuccess: async (next) => {
      // Cancel a query that is still running: its answer may not include this choice.
      await queries.cancelQueries({ queryKey });
      if (next.stale) setDismissed(null);
      queries.setQueryData(queryKey, next);
    },
    onError: (error, accept) => {
      // If the user has declined the fallback channel while it was off, don't show the error. The channel
      // stays off anyway.
      if (accept || state?.consented) toast(textOf(error), "danger");
    },
  });

  if (!state?.available || !epoch) return null;
  const { consented, model } = state;
  if (consented)
    return (
      <Banner text={t("fallback.active", { model })}>
        <Button className="h-7" busy={choice.isPending} onClick={() => choice.mutate(false)}>
          {t("fallback.stop")}
        </Button>
      </Banner>
    );
  if (dismissed === epoch)
    return (
      <Banner text={t("fallback.offer")}>
        <Button className="h-7" onClick={() => setDismissed(null)}>
          {t("fallback.start")}
        </Button>
      </Banner>
    );
  return (
    <Dialog
      title={t("fallback.title")}
      onClose={() => choice.mutate(false)}
      actions={
        <>
          <Button onClick={() => choice.mutate(false)}>{t("fallback.refuse")}</Button>
          <Button look="primary" busy={choice.isPending} onClick={() => choice.mutate(true)}>
            {t("fallback.accept")}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <p>{t("fallback.reason")}</p>
        <p>
          {t("fallback.channel", { model })}
          <strong className="font-medium text-ink">{t("fallback.free")}</strong>。
        </p>
        <p>{t("fallback.differences")}：</p>
        <ul role="none" className="list-disc pl-5">
          <li>{t("fallback.weaker")}</li>
          <li>{t("fallback.textOnly")}</li>
          <li>{t("fallback.back")}</li>
        </ul>
      </div>
    </Dialog>
  );
}
