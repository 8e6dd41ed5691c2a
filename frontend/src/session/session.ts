import { settingsFile } from "../shell";
import { oneByOne, succeeds } from "../waiting";
import { StoredText, Watched } from "../watched";

export interface User {
  id: string;
  phone: string;
}

export interface Session {
  /** Proves to the account service who asks. */
  token: string;
  user: User;
}

interface State {
  phase: "restoring" | "signedOut" | "expired" | "signedIn";
  current: Session | null;
}

export const session = new Watched<State>({ phase: "restoring", current: null });

/** What concerns the signed-in user alone: it is as at first for whoever comes next. */
export class OfUser<Value> extends Watched<Value> {
  constructor(atFirst: Value) {
    super(atFirst);
    session.watch(() => session.get().current || this.set(atFirst));
  }
}

/** The token that the account service took no longer. */
export const refusedToken = new Watched<string | null>(null);

/** The team that the user works in, or "personal". */
export const workspaceId = new StoredText("selected-workspace-id", "personal");

const file = settingsFile("session.json", { autoSave: false });
const olderKey = "korvel.session";
const inTurn = oneByOne();

const isSession = (value: unknown): value is Session => {
  const { token, user } = Object(value) as Partial<Session>;
  return typeof token === "string" && token !== "" && typeof user?.id === "string";
};

/** The session of the last run. One that can't be read counts as none. */
export async function storedSession(): Promise<Session | null> {
  try {
    const stored: unknown = await file.get("session");
    if (isSession(stored)) return stored;
    const older: unknown = JSON.parse(localStorage.getItem(olderKey) ?? "null");
    if (!isSession(older)) return null;
    if (await storeSession(older)) localStorage.removeItem(olderKey);
    return older;
  } catch {
    return null;
  }
}

/** False when this failed: the session then lasts for this run only. */
export function storeSession(value: Session | null): Promise<boolean> {
  const write = async () => {
    if (value) await file.set("session", { token: value.token, user: { ...value.user } });
    else await file.delete("session");
    await file.save();
  };
  return succeeds(inTurn(write));
}
