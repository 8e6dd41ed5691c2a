import { queryOptions, useMutation, useQuery } from "@tanstack/react-query";
import { RotateCw } from "lucide-react";
import { useRef, useState } from "react";
import { failureText } from "../../account/reporter";
import { day } from "../../format";
import { t } from "../../i18n";
import { call } from "../../native";
import type { CustomRelayServiceSummary, QuotaSnapshot } from "../../native/contract";
import { queries } from "../../queries";
import { nameOf } from "../../relays/services";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button, IconButton } from "../../ui/Button";
import { Badge, Notice } from "../../ui/Notice";
import { Remaining } from "../../ui/Progress";
import { Row } from "../../ui/Row";
import { Loading } from "../../ui/states";
import { toast } from "../../ui/toasts";
import { accountOwner } from "./accountOwner";
import { duration, usableResets, windowState } from "./rules";

/** Reads how much of an account's usage is left, and reads it again every minute while it is shown. */
export const quotaQuery = (serviceId: string) =>
  queryOptions({
    queryKey: ["oauth", "quota", serviceId],
    queryFn: () => call("provider_oauth_quota", { ownerUserId: accountOwner(), serviceId, force: true }),
    staleTime: 30_000,
    refetchInterval: 60_000,
  });

const readStatus = (serviceId: string, refreshToken: boolean) =>
  call("provider_oauth_status", { ownerUserId: accountOwner(), serviceId, refreshToken });

interface Props {
  service: CustomRelayServiceSummary;
  onSignIn: () => void;
}

/** Shows an account's state and usage below its row. */
export function AccountPanel({ service, onSignIn }: Props) {
  const { id } = service;
  const statusKey = ["oauth", "status", id];
  const status = useQuery({ queryKey: statusKey, queryFn: () => readStatus(id, false) });
  const quota = useQuery(quotaQuery(id));
  const refresh = useMutation({
    mutationKey: ["oauth", "refresh"],
    mutationFn: async () => {
      const read = quota.refetch();
      queries.setQueryData(statusKey, await readStatus(id, true));
      await read;
    },
  });
  const failure = refresh.error ?? status.error ?? quota.error;
  return (
    <div className="mb-3 ml-12 rounded-lg border border-line px-4 py-2">
      <Row
        label={
          <div className="flex items-center gap-2">
            <div className="truncate select-text">{status.data?.label ?? t("oauth.account")}</div>
            {quota.data?.plan && <Badge>{quota.data.plan}</Badge>}
            {status.data?.needsLogin && <Badge tone="warn">{t("oauth.needsLogin")}</Badge>}
          </div>
        }
      >
        {(status.data?.needsLogin || failure) && <Button onClick={onSignIn}>{t("oauth.again")}</Button>}
        <IconButton
          label={t("oauth.refresh")}
          disabled={refresh.isPending}
          icon={<RotateCw size={15} aria-hidden className={refresh.isPending ? "animate-spin" : undefined} />}
          onClick={() => refresh.mutate()}
        />
      </Row>
      {failure && (
        <Notice tone="danger" className="my-2">
          {failureText(failure, "oauth.status")}
        </Notice>
      )}
      {quota.data ? <Usage service={service} quota={quota.data} /> : quota.isPending && <Loading />}
    </div>
  );
}

function Usage({ service, quota }: { service: CustomRelayServiceSummary; quota: QuotaSnapshot }) {
  const [resetting, setResetting] = useState(false);
  const now = Date.now() / 1000;
  const { windows, creditBalance, unlimitedCredits, resets, pendingResetId } = quota;
  const usable = usableResets(quota);
  return (
    <>
      {windows.map((window) => (
        <div key={window.id} className="py-1.5">
          <div className="mb-1.5 flex justify-between gap-4 text-sm">
            <div className="truncate">
              {window.seconds === null
                ? window.name
                : t("oauth.quota.window", { name: window.name, duration: duration(window.seconds) })}
            </div>
            <div className="shrink-0 text-ink-soft tabular-nums">{windowState(window, now)}</div>
          </div>
          {window.remainingPercent !== null && (
            <Remaining label={window.name} percent={window.limited ? 0 : window.remainingPercent} />
          )}
        </div>
      ))}
      {(unlimitedCredits || Number(creditBalance) > 0) && (
        <Row label={<span className="text-sm">{t("oauth.quota.credits")}</span>}>
          <span className="text-sm text-ink-soft tabular-nums">
            {unlimitedCredits ? t("oauth.quota.unlimited") : creditBalance}
          </span>
        </Row>
      )}
      {(usable > 0 || pendingResetId) && (
        <Row
          label={<span className="text-sm">{t("oauth.quota.resets")}</span>}
          hint={
            resets.expiresAt
              ? t("oauth.quota.resetsUntil", { count: usable, day: day(resets.expiresAt * 1000) })
              : t("oauth.quota.resetsLeft", { count: usable })
          }
        >
          <Button onClick={() => setResetting(true)}>
            {t(pendingResetId ? "oauth.quota.pendingAction" : "oauth.quota.reset")}
          </Button>
        </Row>
      )}
      {resetting && <ResetDialog service={service} quota={quota} onClose={() => setResetting(false)} />}
    </>
  );
}

/** The native code resets an account's usage limits only if it gets this text as the user's confirmation. */
const agreed = "SPEND_ONE_RATE_LIMIT_CREDIT";

interface ResetProps {
  service: CustomRelayServiceSummary;
  quota: QuotaSnapshot;
  onClose: () => void;
}

function ResetDialog({ service, quota, onClose }: ResetProps) {
  // If it is unknown whether the last reset succeeded, repeat that reset with the same id. A new id would use
  // up another one of the account's few resets.
  const requestId = useRef(quota.pendingResetId ?? crypto.randomUUID()).current;
  const { queryKey } = quotaQuery(service.id);
  const reset = async () => {
    const ids = { ownerUserId: accountOwner(), serviceId: service.id, requestId };
    try {
      const { snapshot, message } = await call("reset_provider_oauth_quota", {
        ...ids,
        confirmation: agreed,
      });
      if (snapshot) queries.setQueryData(queryKey, snapshot);
      else void queries.invalidateQueries({ queryKey });
      onClose();
      toast(message ?? t("oauth.quota.resetDone"), message ? "warn" : "accent");
    } catch (error) {
      void queries.invalidateQueries({ queryKey });
      throw error;
    }
  };
  return (
    <ActionDialog
      title={t("oauth.quota.resetTitle", { name: nameOf(service) })}
      action={t(quota.pendingResetId ? "oauth.quota.pendingAction" : "oauth.quota.resetAction")}
      failureText={(error) => failureText(error, "oauth.reset")}
      onCancel={onClose}
      onAction={reset}
    >
      {quota.pendingResetId
        ? t("oauth.quota.confirmPending")
        : t("oauth.quota.confirm", { count: usableResets(quota) })}
    </ActionDialog>
  );
}
