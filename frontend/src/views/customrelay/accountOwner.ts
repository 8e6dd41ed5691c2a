import { t } from "../../i18n";
import { Problem } from "../../problem";
import { session } from "../../session/session";

const signedIn = () => session.get().current?.user.id;
let openedBy: string | undefined;

/** Remembers the user for whom the view was opened. */
export const openAccounts = () => (openedBy = signedIn());

/** Returns the user whose accounts to use. Throws if another user has signed in since the view was opened. */
export function accountOwner(): string {
  const user = signedIn();
  if (!user) throw new Problem(t("customRelay.signInFirst"));
  if (user !== openedBy) throw new Problem(t("customRelay.otherAccount"));
  return user;
}
