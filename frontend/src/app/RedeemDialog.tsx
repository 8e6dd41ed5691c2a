import { useState } from "react";
import { request } from "../account/client";
import { t } from "../i18n";
import { refreshBilling } from "../queries";
import { ActionDialog } from "../ui/ActionDialog";
import { TextField } from "../ui/fields";
import { Notice } from "../ui/Notice";
import { toast } from "../ui/toasts";

/** What the user gets for a redeem code, such as "30 天专业套餐". */
interface Worth {
  code: string;
  title: string;
  note?: string | null;
}

/** Shows what a redeem code is worth, then redeems it. */
export function RedeemDialog({ onClose }: { onClose: () => void }) {
  const [code, setCode] = useState("");
  const [seen, setSeen] = useState<Worth | null>(null);
  // `seen` may be about a code that the user has changed since. Don't show it then.
  const worth = seen?.code === code ? seen : null;

  const look = async () =>
    setSeen({ ...(await request<Worth>("POST", "/api/billing/redeem/preview", { body: { code } })), code });
  const redeem = async () => {
    // Refresh after a failure too: the service may have redeemed the code although its answer got lost.
    await request("POST", "/api/billing/redeem", { body: { code } }).finally(() => void refreshBilling());
    toast(t("redeem.done", { title: worth!.title }), "accent");
    onClose();
  };
  return (
    <ActionDialog
      title={t("menu.redeem")}
      action={worth ? t("redeem.confirm") : t("redeem.look")}
      disabled={!code}
      harmless={!worth}
      onAction={worth ? redeem : look}
      onCancel={onClose}
    >
      <TextField
        label={t("redeem.code")}
        placeholder={t("redeem.placeholder")}
        autoComplete="off"
        value={code}
        onChange={(typed) => setCode(typed.trim())}
      />
      {worth && (
        <Notice tone="accent" className="mt-4">
          <span className="font-medium">{worth.title}</span>
          {worth.note && <span className="block text-sm">{worth.note}</span>}
        </Notice>
      )}
    </ActionDialog>
  );
}
