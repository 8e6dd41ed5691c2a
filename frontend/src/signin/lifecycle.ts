import { request } from "../account/client";
import { failureText, reportFrom } from "../account/reporter";
import { t } from "../i18n";
import { call } from "../native";
import { textOf } from "../problem";
import { place } from "../navigation";
import { queries } from "../queries";
import { isLeftBehind, portKey } from "../service/rules";
import { deviceId } from "../session/device";
import { serviceGate } from "../session/gate";
import {
  refusedToken,
  type Session,
  session,
  storedSession,
  storeSession,
  workspaceId,
} from "../session/session";
import { forgetQuestions, tell } from "../ui/questions";
import { forgetToasts } from "../ui/toasts";
import { Watched } from "../watched";
import { within } from "../waiting";

const revokeLimitMs = 8_000;

/**
 * Why Codex's configuration couldn't be restored when the user signed out, or null. Until the configuration
 * is restored, Codex can't work.
 */
export const restoreFailure = new Watched<string | null>(null);

/** Restores the session of the last run, if there is one. */
export async function restoreSession() {
  const stored = await storedSession();
  if (stored) return enter(stored);
  session.set({ phase: "signedOut", current: null });
  const status = await call("read_relay_status").catch(() => null);
  if (isLeftBehind(status, localStorage.getItem(portKey))) await restoreCodex();
}

export function signIn(next: Session) {
  void storeSession(next);
  queries.clear();
  workspaceId.set("personal");
  place.set({ view: "overview", target: null, visit: place.get().visit + 1 });
  enter(next);
}

function enter(next: Session) {
  serviceGate.open();
  restoreFailure.set(null);
  session.set({ phase: "signedIn", current: next });
  tellWorkBuddy(next).catch((error) => {
    const text = failureText(error, "workbuddy.restore");
    void tell({ title: t("workbuddy.unreachable"), text });
  });
}

/**
 * Tells the native side who is signed in. WorkBuddy, another AI agent on this computer, can use Korvel's
 * models with that user's account.
 */
const tellWorkBuddy = (current: Session | null) =>
  call("workbuddy_session", current ? { ownerUserId: current.user.id, sessionToken: current.token } : {});

let leaving = false;

/** Signs the user out. This revokes the computer's API key and restores Codex's own configuration. */
export async function signOut() {
  leaving = true;
  serviceGate.close();
  await attempt("signOut.workbuddy", () => tellWorkBuddy(null));
  await attempt("signOut.zelvo", stopStandby);
  await attempt("signOut.revoke", async () => {
    const revoked = request("POST", "/api/relay/revoke", { body: { deviceId: await deviceId() } });
    await within(revokeLimitMs, revoked, `no answer in ${revokeLimitMs} ms`);
  });
  await stopService("signOut");
  await leave("signedOut");
  leaving = false;
}

refusedToken.watch(() => void expireSession());

async function expireSession() {
  if (leaving || session.get().phase !== "signedIn") return;
  serviceGate.close();
  const phonesGone = attempt("expired.zelvo", stopStandby);
  const left = leave("expired");
  // Queue the clean-up of Codex's configuration now, before the user can sign in again. Otherwise, the
  // clean-up could undo what the new session has set up.
  const stopped = stopService("expired", phonesGone);
  await attempt("expired.workbuddy", () => tellWorkBuddy(null));
  await stopped;
  await left;
}

/** Disconnects phones. The module is only loaded here, because the sign-in page doesn't need it. */
async function stopStandby() {
  const { standby } = await import("../zelvo/standby");
  await standby.stop();
}

async function leave(phase: "signedOut" | "expired") {
  session.set({ phase, current: null });
  queries.clear();
  forgetQuestions();
  forgetToasts();
  await storeSession(null);
}

async function stopService(during: string, before?: Promise<unknown>) {
  await serviceGate.writeAnyway(async () => {
    await before;
    await attempt(`${during}.stopProxy`, () => call("stop_codex_proxy_cmd"));
    await attempt(`${during}.tray`, () => call("set_tray_active", { active: false }));
    await attempt(`${during}.teamTools`, () => call("clear_hub_codex_tools"));
    await attempt(`${during}.clearRelayConfig`, async () => {
      const failure = await call("clear_relay_config", {}).then(() => null, textOf);
      // Don't show the failure if a user has signed in since: Codex uses the service again then.
      if (!session.get().current || leaving) restoreFailure.set(failure);
      if (failure) throw failure;
    });
  });
}

/**
 * Restores Codex's own configuration. Used if Codex is still set up for Korvel although nobody is signed in.
 */
export const restoreCodex = () => stopService("restoreCodex");

/** Runs a step of signing in or out. If it fails, reports that, and the next steps still run. */
const attempt = (path: string, step: () => Promise<unknown>) => step().catch(reportFrom(path));
