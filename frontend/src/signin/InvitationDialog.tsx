import { useState } from "react";
import { t } from "../i18n";
import { Button } from "../ui/Button";
import { Dialog } from "../ui/Dialog";
import { TextField } from "../ui/fields";

interface Props {
  phone: string;
  /** The account service's message to the user about invitations. */
  notice?: string | null;
  failure: string | null;
  onSubmit: (code: string) => Promise<void>;
  onClose: () => void;
}

export function InvitationDialog({ phone, notice, failure, onSubmit, onClose }: Props) {
  const [code, setCode] = useState("");
  const [busy, setBusy] = useState(false);
  const submit = async () => {
    setBusy(true);
    await onSubmit(code.trim());
    setBusy(false);
  };
  return (
    <Dialog
      title={t("login.inviteTitle")}
      onClose={onClose}
      onSubmit={submit}
      actions={
        <>
          <Button disabled={busy} onClick={onClose}>
            {t("login.changePhone")}
          </Button>
          <Button type="submit" look="primary" busy={busy} disabled={!code.trim()}>
            {t("login.inviteSubmit")}
          </Button>
        </>
      }
    >
      <p>{t("login.inviteSubtitle", { phone })}</p>
      {notice && <p className="mt-1">{notice}</p>}
      <TextField
        className="mt-4"
        label={t("login.inviteLabel")}
        placeholder={t("login.invitePlaceholder")}
        value={code}
        onChange={setCode}
        problem={failure}
      />
    </Dialog>
  );
}
