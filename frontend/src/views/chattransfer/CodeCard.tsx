import { ArrowRight, Monitor, QrCode as CodeIcon, Smartphone } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../../i18n";
import type { LanTransferOffer } from "../../native/contract";
import { Card } from "../../ui/Card";
import { Notice } from "../../ui/Notice";
import { QrCode } from "../../ui/QrCode";
import { minutesLeft } from "./rules";

interface Props {
  offer: LanTransferOffer;
  toPhone: boolean;
  /** Says what is happening. `text` says what the user has to do next. */
  title: string;
  text: string;
  expired: boolean;
  /** The phone has received everything. */
  done?: boolean;
  failure?: string;
  /** Progress and buttons, shown below the text. */
  children: ReactNode;
}

/** The code that the phone scans, and the state of the transfer beside it. */
export function CodeCard({ offer, toPhone, title, text, expired, done, failure, children }: Props) {
  const computer = <Device icon={<Monitor size={20} aria-hidden />} name={t("transfer.computer")} />;
  const phone = <Device icon={<Smartphone size={20} aria-hidden />} name={t("transfer.phone")} />;
  return (
    <Card>
      <div className="flex items-center gap-10">
        {!done && (
          <figure className="w-80 shrink-0 max-[860px]:w-72">
            <div className="grid aspect-square place-items-center overflow-hidden rounded-xl border border-line bg-sunken text-ink-faint">
              {expired ? (
                <CodeIcon size={48} aria-hidden />
              ) : (
                <QrCode label={t("transfer.code")} text={offer.qrPayload} />
              )}
            </div>
            <figcaption className="mt-2 text-center text-sm text-ink-faint">
              {expired
                ? t("transfer.code.expired")
                : t("transfer.code.validFor", { minutes: minutesLeft(offer.expiresAt, Date.now()) })}
            </figcaption>
          </figure>
        )}
        <div className="min-w-0 flex-1">
          <div className="flex items-center gap-3 text-ink-soft">
            {toPhone ? computer : phone}
            <ArrowRight size={16} aria-hidden className="text-ink-faint" />
            {toPhone ? phone : computer}
          </div>
          <div aria-live="polite" className="mt-6">
            <h2 className="text-xl">{title}</h2>
            <p className="mt-1 max-w-100 text-ink-soft">{text}</p>
          </div>
          {!expired && !done && <p className="mt-3 text-sm text-ink-faint">{t("transfer.network")}</p>}
          {failure && (
            <Notice tone="warn" className="mt-4">
              {failure}
            </Notice>
          )}
          <div className="mt-6">{children}</div>
        </div>
      </div>
    </Card>
  );
}

function Device({ icon, name }: { icon: ReactNode; name: string }) {
  return (
    <span className="flex items-center gap-2">
      {icon}
      {name}
    </span>
  );
}
