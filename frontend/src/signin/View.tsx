import { useQuery } from "@tanstack/react-query";
import { useEffect, useRef, useState } from "react";
import { ApiError } from "../account/client";
import { failureText } from "../account/reporter";
import { t } from "../i18n";
import mark from "../images/logo-mark.svg";
import { restoreFailureText } from "../service/summary";
import { Button } from "../ui/Button";
import { TextField } from "../ui/fields";
import { Notice } from "../ui/Notice";
import { useCountdown } from "../useCountdown";
import { useWatched } from "../watched";
import { CodeField } from "./CodeField";
import { DeviceDialog } from "./DeviceDialog";
import { InvitationDialog } from "./InvitationDialog";
import { restoreFailure, restoreCodex, signIn } from "./lifecycle";
import * as rules from "./rules";
import * as service from "./service";

const askAfterMs = 250;

export function SignIn({ expired }: { expired: boolean }) {
  const [typed, setForm] = useState(rules.emptyForm);
  const [secondsLeft, startWaiting] = useCountdown();
  const [failure, setFailure] = useState<string | null>(null);
  const [invitationFailure, setInvitationFailure] = useState<string | null>(null);
  const phoneField = useRef<HTMLInputElement>(null);
  const codeField = useRef<HTMLInputElement>(null);
  const asked = useRequirement(typed.phone);
  // `asked` is the account service's first answer on whether an invitation code is required. If the service
  // has sent a newer answer since then, use the newer one.
  const form: rules.Form = { ...typed, requirement: typed.requirement ?? asked };
  const { phone, requirement } = form;
  const change = (next: Partial<rules.Form>) => setForm((now) => ({ ...now, ...next }));

  useEffect(() => {
    if (form.dismissed) phoneField.current?.focus();
  }, [form.dismissed]);

  const sendCode = async () => {
    change({ running: "sending" });
    setFailure(null);
    try {
      const answer = await service.sendCode(phone, rules.inviteCode(form));
      startWaiting(rules.resendAfterSeconds);
      setForm((now) => ({ ...now, code: now.code || (answer?.devCode ?? "") }));
      codeField.current?.focus();
    } catch (error) {
      const text = failureText(error, "signin.sendCode");
      if (error instanceof ApiError && error.code === "invite_code_invalid") {
        change({ invitation: null, dismissed: false });
        setInvitationFailure(text);
      } else setFailure(text);
    } finally {
      change({ running: null });
    }
  };

  /**
   * Signs in with the account service. If an invitation code is missing, or another computer has to be signed
   * out first, opens a dialog for that.
   */
  const verify = async (proof: Parameters<typeof service.verify>[0]) => {
    change({ running: "verifying" });
    setFailure(null);
    try {
      const answer = await service.verify(proof);
      if ("token" in answer) signIn(answer);
      else if ("deviceLimit" in answer)
        change({ limit: answer.deviceLimit, registerTicket: null, requirement: { inviteRequired: false } });
      else {
        const { registerTicket, notice } = answer.inviteRequired;
        change({ registerTicket, dismissed: false, requirement: { inviteRequired: true, notice } });
      }
    } finally {
      change({ running: null });
    }
  };
  const failed = (error: unknown) => t("login.failed", { error: failureText(error, "signin.verify") });

  const proceed = () =>
    verify({ phone, code: form.code, inviteCode: rules.inviteCode(form) }).catch((error) =>
      setFailure(failed(error)),
    );

  const submitInvitation = async (code: string) => {
    setInvitationFailure(null);
    if (form.registerTicket) {
      await verify({ registerTicket: form.registerTicket, inviteCode: code }).catch((error) => {
        change({ registerTicket: null, code: "", invitation: null });
        setInvitationFailure(failed(error));
      });
      return;
    }
    try {
      const answer = await service.checkInvitation(phone, code);
      change({ requirement: answer, invitation: answer.inviteRequired ? { code, phone } : null });
    } catch (error) {
      setInvitationFailure(failureText(error, "signin.invitation"));
    }
  };

  const phoneProblem = rules.phoneProblem(form);
  const invitationMissing = rules.asksForInvitation(form);
  return (
    <main className="flex h-full flex-col items-center overflow-y-auto px-6">
      <form
        className="m-auto flex w-full max-w-90 flex-col gap-5 py-10"
        onSubmit={(event) => {
          event.preventDefault();
          if (rules.canContinue(form)) void proceed();
        }}
      >
        <header className="mb-2 text-center">
          <img src={mark} alt="" className="mx-auto mb-5 size-14" />
          <h1 className="text-2xl">{t("login.title")}</h1>
          <p className="mt-1 text-ink-soft">{t("login.subtitle")}</p>
        </header>
        {expired && <Notice tone="warn">{t("login.sessionExpired")}</Notice>}
        <RestoreFailure />
        <TextField
          ref={phoneField}
          label={t("login.phone")}
          type="tel"
          inputMode="numeric"
          autoComplete="tel-national"
          autoFocus
          placeholder={t("login.phonePlaceholder")}
          value={phone}
          readOnly={form.running !== null}
          onChange={(typed) => {
            setForm((now) => rules.withPhone(now, typed));
            setFailure(null);
            setInvitationFailure(null);
          }}
          problem={phoneProblem && t(phoneProblem)}
          // Leave more space below, because this problem's text takes two lines.
          className={phoneProblem === "login.registrationCheckFailed" ? "mb-2" : undefined}
        />
        {invitationMissing && form.dismissed && (
          <Notice
            action={
              <Button look="quiet" onClick={() => change({ dismissed: false })}>
                {t("login.inviteOpen")}
              </Button>
            }
          >
            {t("login.inviteDismissed")}
          </Notice>
        )}
        {rules.inviteCode(form) && <Notice tone="accent">{t("login.inviteValidated")}</Notice>}
        <CodeField
          ref={codeField}
          code={form.code}
          onChange={(typed) => setForm((now) => rules.withCode(now, typed))}
          problem={failure}
          secondsLeft={secondsLeft}
          canSend={rules.canSendCode(form)}
          sending={requirement === "asking" || form.running === "sending"}
          onSend={sendCode}
          // While the field is empty, the Enter key requests a code. After that, it signs in.
          onEnter={!form.code}
        />
        <Button
          type="submit"
          look="primary"
          className="h-10"
          busy={form.running === "verifying"}
          disabled={!rules.canContinue(form)}
        >
          {t("login.continue")}
        </Button>
        <p className="text-center text-sm text-ink-faint">{t("login.newNumber")}</p>
      </form>

      {invitationMissing && !form.dismissed && (
        <InvitationDialog
          phone={phone}
          notice={typeof requirement === "object" ? requirement?.notice : null}
          failure={invitationFailure}
          onSubmit={submitInvitation}
          onClose={() => change({ dismissed: true })}
        />
      )}
      {form.limit && (
        <DeviceDialog
          limit={form.limit}
          onCancel={() => change({ limit: null })}
          onConfirm={(kickDeviceId) =>
            verify({ phone, code: form.code, kickDeviceId, loginTicket: form.limit!.loginTicket })
          }
          failureText={failed}
        />
      )}
    </main>
  );
}

/**
 * Asks the account service whether a phone number needs an invitation code, once the user has stopped typing.
 */
function useRequirement(phone: string): rules.Form["requirement"] {
  const [settled, setSettled] = useState("");
  useEffect(() => {
    const timer = setTimeout(() => setSettled(phone), askAfterMs);
    return () => clearTimeout(timer);
  }, [phone]);
  const { data, error, isFetching } = useQuery({
    queryKey: ["requirement", settled],
    queryFn: () => service.askRequirement(settled),
    enabled: settled === phone && rules.isPhone(phone),
    gcTime: 0,
  });
  if (settled !== phone) return null;
  return data ?? (isFetching ? "asking" : error ? "failed" : null);
}

/** Warns that Codex's configuration couldn't be restored after signing out. Offers to try again. */
function RestoreFailure() {
  const reason = useWatched(restoreFailure);
  const [busy, setBusy] = useState(false);
  if (!reason) return null;
  const retry = async () => {
    setBusy(true);
    await restoreCodex();
    setBusy(false);
  };
  return (
    <Notice
      tone="danger"
      action={
        <Button look="quiet" busy={busy} onClick={retry}>
          {t("common.retry")}
        </Button>
      }
    >
      <strong className="font-medium">{t("service.leftoverTitle")}</strong>
      <p>{restoreFailureText(reason)}</p>
    </Notice>
  );
}
