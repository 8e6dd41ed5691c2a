import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { count, credits, day, yuan } from "../../format";
import { t } from "../../i18n";
import { workspaceId } from "../../session/session";
import { ActionDialog } from "../../ui/ActionDialog";
import { Answer } from "../../ui/Answer";
import { Dialog } from "../../ui/Dialog";
import { Notice } from "../../ui/Notice";
import { Loading } from "../../ui/states";
import { Stepper } from "../../ui/Stepper";
import { useWatched } from "../../watched";
import { AgreementCheck } from "./Agreement";
import { Outcome, Payment, purchaseFailure } from "./payment";
import { planName } from "./rules";
import { type BoostPreview, boostQuery, buy, type Purchase } from "./service";

/** Sells higher usage limits, which last until the current plan ends. */
export function BoostDialog({ onClose }: { onClose: () => void }) {
  const [purchase, setPurchase] = useState<Purchase | null>(null);
  // Read the price again whenever the dialog opens, because the price falls from day to day.
  const preview = useQuery({ ...boostQuery(useWatched(workspaceId)), refetchOnMount: "always" });
  if (purchase)
    return (
      <Dialog title={t("boost.title")} onClose={onClose}>
        <Payment
          purchase={purchase}
          text={t("boost.browser", { amount: yuan(purchase.amountFen) })}
          onClose={onClose}
        >
          <Outcome title={t("boost.done")} onClose={onClose}>
            {t("boost.doneText")}
          </Outcome>
        </Payment>
      </Dialog>
    );
  if (preview.isSuccess && !preview.isFetching)
    return <Choice preview={preview.data} onBought={setPurchase} onClose={onClose} />;
  return (
    <Dialog title={t("boost.title")} onClose={onClose}>
      <Answer query={preview} failed={t("boost.failed")} offline={t("sub.offline")}>
        {() => <Loading />}
      </Answer>
    </Dialog>
  );
}

interface ChoiceProps {
  preview: BoostPreview;
  onBought: (purchase: Purchase) => void;
  onClose: () => void;
}

function Choice({ preview, onBought, onClose }: ChoiceProps) {
  const [packs, setPacks] = useState(1);
  const [agreed, setAgreed] = useState(false);
  const { perPackFen, remainingDays: days, upgradeOption: upgrade } = preview;
  const date = day(preview.expiresAt);
  const total = perPackFen * packs;
  const limits = [
    ["account.window5h", preview.currentCap5h, preview.afterCap5h],
    ["account.window1w", preview.currentCap1w, preview.afterCap1w],
  ] as const;
  return (
    <ActionDialog
      title={t("boost.title")}
      action={t("pay.amount", { price: yuan(total) })}
      disabled={!agreed}
      failureText={purchaseFailure}
      onAction={async () => onBought(await buy("/api/subscription/boost", { packs }))}
      onCancel={onClose}
    >
      <p>{t("boost.context", { plan: planName(preview.planName), date, days })}</p>
      <div className="mt-4 flex items-center justify-between gap-4">
        <div className="tabular-nums">{t("boost.each", { amount: yuan(perPackFen), days })}</div>
        <Stepper label={t("boost.packs")} value={packs} least={1} most={50} onChange={setPacks} />
      </div>
      <dl className="mt-4 divide-y divide-line rounded-lg border border-line px-4">
        {limits.map(([name, now, afterOne]) => {
          const more = (afterOne - now) * packs;
          return (
            <div key={name} className="flex justify-between gap-4 py-2 tabular-nums">
              <dt>{t(name)}</dt>
              <dd className="text-right text-ink">
                {count(now * 100)} → {credits(now + more)}{" "}
                <span className="text-accent">+{count(more * 100)}</span>
              </dd>
            </div>
          );
        })}
      </dl>
      {upgrade && preview.boostPacksOwned + packs >= upgrade.thresholdPacks && (
        <Notice tone="accent" className="mt-4">
          <span className="font-medium">{t("boost.upgrade", { plan: planName(upgrade.planName) })}</span>
          <span className="block text-sm">
            {t("boost.upgradeText", {
              upgradePrice: yuan(upgrade.upgradeFen),
              packsPrice: yuan(total),
              cap: count(upgrade.afterCap1w * 100),
            })}
          </span>
        </Notice>
      )}
      <p className="mt-4 text-sm">{t("boost.note", { date })}</p>
      <p className="mt-1 text-sm">{t("pay.next")}</p>
      <AgreementCheck agreed={agreed} onChange={setAgreed} />
    </ActionDialog>
  );
}
