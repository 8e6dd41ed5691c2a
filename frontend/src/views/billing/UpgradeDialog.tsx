import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { RelayOfflineError } from "../../account/client";
import type { Plan } from "../../account/overview";
import { count, yuan } from "../../format";
import { knownText, t } from "../../i18n";
import { textOf } from "../../problem";
import { workspaceId } from "../../session/session";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { Loading } from "../../ui/states";
import { useWatched } from "../../watched";
import { AgreementCheck } from "./Agreement";
import { Facts, purchaseFailure } from "./payment";
import { Limits, Unchanged } from "./Plans";
import { planName } from "./rules";
import { type UpgradeQuote, upgradeQuery } from "./service";

interface Props {
  target: Plan;
  onPay: (quote: UpgradeQuote) => Promise<void>;
  onClose: () => void;
}

/** Shows what the upgrade costs today, item by item. */
export function UpgradeDialog({ target, onPay, onClose }: Props) {
  // Read the price again whenever the dialog opens, because the price falls from day to day.
  const preview = useQuery({ ...upgradeQuery(useWatched(workspaceId), target.id), refetchOnMount: "always" });
  const [agreed, setAgreed] = useState(false);
  if (preview.isFetching)
    return (
      <Dialog title={t("sub.upgrade.to", { tier: planName(target.name) })} onClose={onClose}>
        <Loading text={t("sub.upgrade.loading")} />
      </Dialog>
    );
  // If the new price can't be read, don't use an old one.
  const answer = preview.error ? null : preview.data;
  if (!answer?.upgradable)
    return (
      <Dialog
        title={t("sub.upgrade.impossible")}
        onClose={onClose}
        actions={
          <Button data-first look="primary" onClick={onClose}>
            {t("common.gotIt")}
          </Button>
        }
      >
        {answer
          ? reasonText(answer.reason)
          : preview.error instanceof RelayOfflineError
            ? t("sub.offline")
            : textOf(preview.error)}
      </Dialog>
    );

  const { quote } = answer;
  return (
    <ActionDialog
      title={t("sub.upgrade.toName", { name: planName(quote.toPlanName) })}
      action={t("sub.upgrade.confirm", { price: yuan(quote.diffFen) })}
      disabled={!agreed}
      failureText={purchaseFailure}
      onAction={() => onPay(quote)}
      onCancel={onClose}
    >
      <p className="mb-3">
        {planName(quote.fromPlanName)} → {planName(quote.toPlanName)}
      </p>
      <Limits plan={target} />
      {quote.boostPacks > 0 && (
        <p className="mt-2 text-sm">
          {t("sub.upgrade.boosts", {
            packs: quote.boostPacks,
            cap5h: count(100 * (target.cap5h + quote.boostCap5h)),
            cap1w: count(100 * (target.cap1w + quote.boostCap1w)),
          })}
        </p>
      )}
      <Facts
        className="mt-4"
        facts={[
          [t("sub.upgrade.value"), yuan(quote.diffFen + quote.refundFen)],
          [t("sub.upgrade.offset"), yuan(-quote.refundFen)],
          [t("sub.upgrade.diff"), yuan(quote.diffFen)],
        ]}
      />
      <p className="mt-3 text-sm">
        <Unchanged quote={quote} />
      </p>
      <p className="text-sm">{t("sub.upgrade.note")}</p>
      <AgreementCheck agreed={agreed} onChange={setAgreed} />
    </ActionDialog>
  );
}

/**
 * Returns a text that says why an upgrade isn't possible. The account service may send a `reason` for which
 * this version of the page has no text.
 */
const reasonText = (reason: string) =>
  knownText(`sub.upgrade.reason.${reason}`) ?? t("sub.upgrade.reason.other");
