import { t } from "../../i18n";
import { Problem } from "../../problem";
import { session } from "../../session/session";

const signedIn = () => session.get().current?.user.id;
let openedBy: string | undefined;

/** Remembers who is signed in when the view with the ChatGPT accounts opens. */
export const openAccounts = () => (openedBy = signedIn());

/**
 * Returns the id of the signed-in user, who owns the ChatGPT accounts in the view. Throws if another user has
 * signed in since the view was opened.
 */
export function accountOwner(): string {
  const user = signedIn();
  if (!user) throw new Problem(t("customRelay.signInFirst"));
  if (user !== openedBy) throw new Problem(t("customRelay.otherAccount"));
  return user;
}
