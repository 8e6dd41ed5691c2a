import { Problem } from "../../problem";
import { session } from "../../session/session";

const signedIn = () => session.get().current?.user.id;
let openedBy: string | undefined;

/** Notes for whom the view is open. */
export const openAccounts = () => (openedBy = signedIn());

/** Whose accounts the native side is asked for. Whoever signs in later gets none of them by mistake. */
export function accountOwner(): string {
  const user = signedIn();
  if (!user) throw new Problem("请先登录后再添加供应商。");
  if (user !== openedBy) throw new Problem("登录账号已改变，请重新打开供应商设置。");
  return user;
}
