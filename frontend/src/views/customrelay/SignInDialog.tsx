import { Copy, ExternalLink } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { failureText } from "../../account/reporter";
import { t } from "../../i18n";
import { call } from "../../native";
import type { CustomRelayServiceSummary, LoginStart, SavedCustomRelay } from "../../native/contract";
import { nameOf, relayServicesQuery } from "../../relays/services";
import { queries } from "../../queries";
import { openAddress } from "../../desktop/openAddress";
import { ActionDialog } from "../../ui/ActionDialog";
import { Button, IconButton } from "../../ui/Button";
import { copyText } from "../../ui/copy";
import { Dialog } from "../../ui/Dialog";
import { TextField } from "../../ui/fields";
import { Notice } from "../../ui/Notice";
import { Spinner } from "../../ui/Spinner";
import { toast } from "../../ui/toasts";
import { accountOwner } from "./accountOwner";
import { showServices } from "./actions";
import { accountName, longestName, nameLength, nameProblem } from "./rules";

interface Props {
  /** The service whose account has to sign in again, or null for a new account. */
  service: CustomRelayServiceSummary | null;
  onClose: () => void;
}

/** Signs in to a ChatGPT account. The dialog shows a code, which the user enters on OpenAI's website. */
export function SignInDialog({ service, onClose }: Props) {
  const known = queries.getQueryData(relayServicesQuery.queryKey)?.services ?? [];
  const [name, setName] = useState(() => (service ? nameOf(service) : accountName(known.map(nameOf))));
  const [login, setLogin] = useState<LoginStart | null>(null);
  const closed = useRef(false);
  useEffect(() => {
    closed.current = false;
    return () => void (closed.current = true);
  }, []);

  const start = async () => {
    const ownerUserId = accountOwner();
    const serviceId = service?.id ?? null;
    const begun = await call("start_provider_oauth", { ownerUserId, provider: "chatgpt", name, serviceId });
    if (closed.current) await call("cancel_provider_oauth", { ownerUserId, loginId: begun.loginId });
    else setLogin(begun);
  };
  const done = ({ id, summary }: SavedCustomRelay) => {
    showServices(summary);
    void queries.invalidateQueries({ queryKey: ["oauth"] });
    onClose();
    const saved = summary.services.find((each) => each.id === id);
    toast(t("oauth.signedIn", { name: saved ? nameOf(saved) : name }), "accent");
  };

  if (login)
    return (
      <CodeDialog
        key={login.loginId}
        login={login}
        onDone={done}
        onAgain={() => setLogin(null)}
        onClose={onClose}
      />
    );
  const problem = service ? null : nameProblem(name);
  return (
    <ActionDialog
      title={t("oauth.addTitle")}
      action={t("oauth.start")}
      harmless
      disabled={!name.trim() || problem !== null}
      failureText={(error) => failureText(error, "oauth.start")}
      onCancel={onClose}
      onAction={start}
    >
      <p className="mb-4">{t("oauth.addText")}</p>
      <TextField
        label={t("customRelay.name")}
        value={name}
        onChange={setName}
        disabled={service !== null}
        problem={problem}
        hint={service ? null : t("customRelay.nameCount", { count: nameLength(name), max: longestName })}
      />
    </ActionDialog>
  );
}

interface CodeProps {
  login: LoginStart;
  onDone: (saved: SavedCustomRelay) => void;
  onAgain: () => void;
  onClose: () => void;
}

function CodeDialog({ login, onDone, onAgain, onClose }: CodeProps) {
  const { userCode, verificationUri } = login;
  const [failure, setFailure] = useState<string | null>(null);
  const finish = useRef(onDone);
  finish.current = onDone;
  useEffect(() => awaitSignIn(login, (saved) => finish.current(saved), setFailure), [login]);

  return (
    <Dialog
      title={t("oauth.addTitle")}
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>{t("common.cancel")}</Button>
          {failure ? (
            <Button look="primary" data-first onClick={onAgain}>
              {t("oauth.again")}
            </Button>
          ) : (
            <Button
              look="primary"
              data-first
              icon={<ExternalLink size={15} aria-hidden />}
              onClick={() => void openAddress(verificationUri)}
            >
              {t("oauth.open")}
            </Button>
          )}
        </>
      }
    >
      {failure ? (
        <Notice tone="danger">{failure}</Notice>
      ) : (
        <>
          <p>{t("oauth.enterCode")}</p>
          <div className="my-4 flex items-center justify-center gap-2 rounded-xl bg-sunken py-4">
            <code className="pl-8 text-2xl font-semibold tracking-widest text-ink">{userCode}</code>
            <IconButton
              label={t("oauth.copyCode")}
              icon={<Copy size={16} aria-hidden />}
              onClick={() => void copyText(userCode)}
            />
          </div>
          <div className="flex items-center justify-between gap-4 text-sm text-ink-faint">
            <span role="status" className="flex items-center gap-2">
              <Spinner size={14} />
              {t("oauth.waiting")}
            </span>
            <Button
              look="quiet"
              onClick={() =>
                void copyText(
                  verificationUri,
                  t("oauth.linkCopied"),
                  t("oauth.copyLinkFailed", { link: verificationUri }),
                )
              }
            >
              {t("oauth.copyLink")}
            </Button>
          </div>
        </>
      )}
    </Dialog>
  );
}

/** Asks regularly whether the user has signed in. The returned function cancels the sign-in. */
function awaitSignIn(
  { loginId, expiresAt, interval }: LoginStart,
  onDone: (saved: SavedCustomRelay) => void,
  onFailure: (text: string) => void,
): () => void {
  const login = { ownerUserId: accountOwner(), loginId };
  let over = false;
  let failures = 0;
  let timer: ReturnType<typeof setTimeout>;
  const wait = (seconds: number) => (timer = setTimeout(look, seconds * 1000));
  const look = async () => {
    if (Date.now() / 1000 >= expiresAt) return onFailure(t("oauth.expired"));
    try {
      const { saved, interval } = await call("poll_provider_oauth", login);
      if (over) return;
      failures = 0;
      if (!saved) return void wait(interval);
      over = true;
      onDone(saved);
    } catch (error) {
      if (over) return;
      // Ignore a single failure, such as a broken connection. Otherwise, the user would have to start again
      // with a new code.
      if (++failures < 2) wait(interval);
      else onFailure(failureText(error, "oauth.poll"));
    }
  };
  wait(interval);
  return () => {
    clearTimeout(timer);
    if (over) return;
    over = true;
    // Ignore failures: the sign-in expires by itself.
    call("cancel_provider_oauth", login).catch(() => {});
  };
}
