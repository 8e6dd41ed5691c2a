import { t } from "../../i18n";
import { Problem } from "../../problem";
import { session } from "../../session/session";

const signedIn = () => session.get().current?.user.id;
let openedBy: string | undefined;

/** Notes for whom the view is open. */
export const openAccounts = () => (openedBy = signedIn());

/** Whose accounts the native side is asked for. Whoever signs in later gets none of them by mistake. */
export function accountOwner(): string {
  const user = signedIn();
  if (!user) throw new Problem(t("customRelay.signInFirst"));
  if (user !== openedBy) throw new Problem(t("customRelay.otherAccount"));
  return user;
}
