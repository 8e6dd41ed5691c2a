import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { deployment } from "../../deployment";
import { openAddress } from "../../desktop/openAddress";
import { credits, yuan } from "../../format";
import { t } from "../../i18n";
import { Button, TextButton } from "../../ui/Button";
import { Card } from "../../ui/Card";
import { Dialog } from "../../ui/Dialog";
import { TextField } from "../../ui/fields";
import { StoredText, useWatched } from "../../watched";
import { PaymentDialog } from "./payment";
import { rechargeFen, worthOf } from "./rules";
import { buy, pricingQuery, type Purchase } from "./service";

interface Props {
  team: boolean;
  onBought: (purchase: Purchase) => void;
}

/** Adds any amount to the balance of the user or of the team. */
export function Recharge({ team, onBought }: Props) {
  const [typed, setTyped] = useState("");
  const [paying, setPaying] = useState(false);
  const fen = rechargeFen(typed);
  const pay = async () => onBought(await buy("/api/billing/recharge", { amountFen: fen, method: "alipay" }));
  return (
    <Card title={t(team ? "recharge.teamItem" : "recharge.item")}>
      <form
        className="grid gap-6 sm:grid-cols-2"
        onSubmit={(event) => {
          event.preventDefault();
          if (fen !== null) setPaying(true);
        }}
      >
        <div>
          <TextField
            label={t("recharge.amount")}
            inputMode="decimal"
            autoComplete="off"
            placeholder="200"
            value={typed}
            onChange={(value) => setTyped(value.replace(/[^\d.]/g, ""))}
            problem={typed && fen === null ? t("recharge.least") : null}
          />
          <Button type="submit" look="primary" disabled={fen === null} className="mt-6 w-full">
            {fen === null ? t("recharge.enter") : t("pay.amount", { price: yuan(fen) })}
          </Button>
        </div>
        <div className="rounded-lg bg-sunken px-4 py-3">
          <Worth fen={fen} />
          <p className="mt-2 text-sm">
            <TextButton onClick={() => openAddress(`${deployment.website}/pricing`)}>
              {t("recharge.pricing")}
            </TextButton>
          </p>
        </div>
      </form>
      {paying && fen !== null && (
        <PaymentDialog
          item={t(team ? "recharge.teamItem" : "recharge.item")}
          priceFen={fen}
          onPay={pay}
          onCancel={() => setPaying(false)}
        />
      )}
      {!team && <Introduction />}
    </Card>
  );
}

/** Shows how many credits the user gets for the typed amount of money. */
function Worth({ fen }: { fen: number | null }) {
  const model = useQuery(pricingQuery).data?.estimate;
  const worth = fen !== null && model ? worthOf(fen, model.tokensPerCredit) : null;
  return (
    <>
      <div className="text-sm text-ink-soft">{t("recharge.credits")}</div>
      <div className="text-xl font-medium tabular-nums">{fen === null ? "—" : credits(fen)}</div>
      <p className="text-sm text-ink-soft">{t("recharge.metered")}</p>
      {worth && (
        <div className="mt-3 text-sm">
          <p>{t("recharge.characters", { n: worth.characters })}</p>
          <p>{t("recharge.talks", { n: worth.talks })}</p>
          <p className="mt-1 text-ink-soft">{t("recharge.estimate", { model: model!.model })}</p>
        </div>
      )}
    </>
  );
}

const introduced = new StoredText("korvel.rechargeIntro.v1", "");

/** Shown once, when the user first wants to buy credit. Explains why a plan is often the better choice. */
function Introduction() {
  if (useWatched(introduced) === "1") return null;
  const close = () => introduced.set("1");
  return (
    <Dialog
      title={t("recharge.intro")}
      onClose={close}
      actions={
        <Button data-first look="primary" onClick={close}>
          {t("recharge.intro.close")}
        </Button>
      }
    >
      <dl className="grid grid-cols-2 gap-3">
        <div className="rounded-lg bg-accent-soft px-4 py-3">
          <dt className="text-sm">{t("recharge.intro.start")}</dt>
          <dd className="text-2xl font-medium text-accent">¥200</dd>
          <dd className="text-sm">{t("recharge.intro.startText")}</dd>
        </div>
        <div className="rounded-lg bg-sunken px-4 py-3">
          <dt className="text-sm">{t("recharge.intro.later")}</dt>
          <dd className="text-lg font-medium text-ink">{t("recharge.intro.offset")}</dd>
          <dd className="text-sm">{t("recharge.intro.offsetText")}</dd>
        </div>
      </dl>
      <ul role="none" className="mt-4 list-disc pl-5">
        <li>{t("recharge.intro.fit")}</li>
        <li>{t("recharge.intro.upgrade")}</li>
        <li>{t("recharge.intro.rest")}</li>
      </ul>
    </Dialog>
  );
}
