import { useState } from "react";
import { request } from "../../account/client";
import { failureText } from "../../account/reporter";
import { maskedPhone } from "../../format";
import { t } from "../../i18n";
import { queries } from "../../queries";
import { session, storeSession, type User } from "../../session/session";
import { CodeField } from "../../signin/CodeField";
import { digits, isPhone, resendAfterSeconds } from "../../signin/rules";
import { ActionDialog } from "../../ui/ActionDialog";
import { TextField } from "../../ui/fields";
import { toast } from "../../ui/toasts";
import { useCountdown } from "../../useCountdown";

/**
 * Changes the user's phone number. The user enters a code that was sent to the old number, and then one that
 * was sent to the new number.
 */
export function PhoneDialog({ phone, onClose }: { phone: string; onClose: () => void }) {
  const [ticket, setTicket] = useState<string | null>(null);
  const [next, setNext] = useState("");
  const [code, setCode] = useState("");
  const proven = code.length >= 4;

  if (ticket === null) {
    const verify = async () => {
      const answer = await request<{ ticket: string }>("POST", "/api/account/phone/verify-old", {
        body: { code },
      });
      setCode("");
      setTicket(answer.ticket);
    };
    return (
      <ActionDialog
        key="old"
        title={t("settings.phone.title")}
        action={t("common.next")}
        disabled={!proven}
        onCancel={onClose}
        onAction={verify}
      >
        <p className="mb-4">{t("settings.phone.proveOld", { phone: maskedPhone(phone) })}</p>
        <Proof phone={phone} code={code} onChange={setCode} />
      </ActionDialog>
    );
  }

  const change = async () => {
    const { user } = await request<{ user: User }>("POST", "/api/account/phone", {
      body: { phone: next, code, ticket },
    });
    const { current } = session.get();
    if (current) {
      session.set({ phase: "signedIn", current: { ...current, user } });
      void storeSession({ ...current, user });
    }
    onClose();
    toast(t("settings.phone.changed"), "accent");
    await queries.invalidateQueries({ queryKey: ["account"] });
  };
  return (
    <ActionDialog
      key="new"
      title={t("settings.phone.title")}
      action={t("settings.phone.confirm")}
      disabled={!isPhone(next) || !proven}
      onCancel={onClose}
      onAction={change}
    >
      <div className="flex flex-col gap-5">
        <TextField
          label={t("settings.phone.new")}
          type="tel"
          inputMode="numeric"
          placeholder={t("login.phonePlaceholder")}
          value={next}
          onChange={(typed) => setNext(digits(typed, 11))}
        />
        <Proof phone={next} code={code} onChange={setCode} />
      </div>
    </ActionDialog>
  );
}

interface CodeProps {
  phone: string;
  code: string;
  onChange: (code: string) => void;
}

function Proof({ phone, code, onChange }: CodeProps) {
  const [secondsLeft, startWaiting] = useCountdown();
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const send = async () => {
    setBusy(true);
    setFailure(null);
    try {
      const answer = await request<{ devCode?: string } | null>("POST", "/api/auth/send-code", {
        as: "nobody",
        body: { phone },
      });
      startWaiting(resendAfterSeconds);
      if (answer?.devCode && !code) onChange(answer.devCode);
    } catch (error) {
      setFailure(failureText(error, "settings.sendCode"));
    } finally {
      setBusy(false);
    }
  };
  return (
    <CodeField
      code={code}
      onChange={(typed) => onChange(digits(typed, 6))}
      problem={failure}
      secondsLeft={secondsLeft}
      canSend={isPhone(phone)}
      sending={busy}
      onSend={() => void send()}
    />
  );
}
