import { settingsFile } from "../shell";
import { oneByOne, succeeds } from "../waiting";
import { StoredText, Watched } from "../watched";

export interface User {
  id: string;
  phone: string;
}

export interface Session {
  /** Tells the account service which user sends a request. */
  token: string;
  user: User;
}

interface State {
  phase: "restoring" | "signedOut" | "expired" | "signedIn";
  current: Session | null;
}

export const session = new Watched<State>({ phase: "restoring", current: null });

/** A value that belongs to the signed-in user. It returns to `atFirst` when the user signs out. */
export class OfUser<Value> extends Watched<Value> {
  constructor(atFirst: Value) {
    super(atFirst);
    session.watch(() => session.get().current || this.set(atFirst));
  }
}

/** The last token that the account service has refused. */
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

/** Returns the session of the last run, or null if there is none or it can't be read. */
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

/**
 * Stores the session for Korvel's next start, or deletes the stored one if `value` is null. Returns false if
 * that fails.
 */
export function storeSession(value: Session | null): Promise<boolean> {
  const write = async () => {
    if (value) await file.set("session", { token: value.token, user: { ...value.user } });
    else await file.delete("session");
    await file.save();
  };
  return succeeds(inTurn(write));
}
