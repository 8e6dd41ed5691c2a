import { request } from "../../account/client";
import { failureText } from "../../account/reporter";
import { appVersion } from "../../account/transport";
import { t } from "../../i18n";
import { call, on, type Result } from "../../native";
import { Problem } from "../../problem";
import { session } from "../../session/session";
import { program } from "../../shell";
import { Watched, watchAttention } from "../../watched";
import { compareVersions, isSameOffer, type Offer } from "./rules";

interface State {
  phase: "idle" | "checking" | "available" | "uptodate" | "downloading" | "installing" | "ready" | "error";
  offer: Offer | null;
  percent: number;
  failure: string | null;
  /** The account service no longer supports this version of Korvel, so the user has to update. */
  required: boolean;
  version: string;
}

export const updates = new Watched<State>({
  phase: "idle",
  offer: null,
  percent: 0,
  failure: null,
  required: false,
  version: appVersion,
});

const everyMs = 5 * 60_000;
const apartMs = 60_000;
const upToDateShownMs = 4_000;
let lastCheckAt = -apartMs;

const change = (next: Partial<State>) => updates.set({ ...updates.get(), ...next });
const authToken = () => session.get().current?.token ?? null;
const offerIn = ({ version, notes }: Result<"check_cached_update">): Offer | null =>
  version ? { version, notes: notes ?? "" } : null;
const isInstalling = () => ["downloading", "installing", "ready"].includes(updates.get().phase);

/** Checks for updates now, at intervals, and when the user or the network comes back. */
export function watchForUpdates(): () => void {
  const look = () => void checkForUpdate({ asked: false });
  program
    .version()
    .then(
      (version) => change({ version }),
      () => {},
    )
    .then(look);
  const timer = setInterval(look, everyMs);
  window.addEventListener("online", look);
  let token = authToken();
  const undo = [
    watchAttention(() => document.visibilityState === "visible" && look()),
    session.watch(() => {
      if (token === authToken()) return;
      token = authToken();
      look();
    }),
  ];
  return () => {
    clearInterval(timer);
    window.removeEventListener("online", look);
    undo.forEach((stop) => stop());
  };
}

export async function checkForUpdate({ asked }: { asked: boolean }) {
  if (isInstalling() || updates.get().phase === "checking") return;
  if (!asked && Date.now() - lastCheckAt < apartMs) return;
  lastCheckAt = Date.now();
  const before = updates.get();
  change({ phase: "checking", failure: null });
  // Ignore failures: Korvel can offer an update without knowing whether the user has to install it.
  const policy = readPolicy().catch(() => {});
  try {
    const offered = await call("check_cached_update", { authToken: authToken() });
    if (!isInstalling()) show(offerIn(offered));
  } catch (error) {
    if (isInstalling()) return;
    // Don't report a failed check that the user didn't ask for: the next one follows soon.
    if (asked) change({ phase: "error", failure: failureText(error, "update.check") });
    else change({ phase: before.offer ? "available" : "idle" });
  }
  await policy;
}

async function readPolicy() {
  const policy = await request<{ minSupportedVersion?: string | null }>("GET", "/api/app/policy", {
    as: "nobody",
  });
  // The user is already installing an update, so it no longer matters whether one is required.
  if (isInstalling()) return;
  const minimum = policy?.minSupportedVersion;
  change({ required: Boolean(minimum) && compareVersions(updates.get().version, minimum!) < 0 });
}

function show(offer: Offer | null) {
  change({ phase: offer ? "available" : "uptodate", offer });
  call("set_tray_update", { version: offer?.version ?? null }).catch(() => {
    // Ignore failures: the page shows the update too.
  });
  if (!offer)
    setTimeout(() => updates.get().phase === "uptodate" && change({ phase: "idle" }), upToDateShownMs);
}

/**
 * Installs the release whose notes the user has read, then restarts. If another release is offered by then,
 * shows that one instead.
 */
export async function installUpdate(confirmed: Offer) {
  const expectConfirmed = (offer: Offer | null) => {
    if (isSameOffer(offer, confirmed)) return;
    show(offer);
    throw new Problem(t("update.releaseChanged"));
  };
  const stopListening = on("desktop-update-download-progress", ({ percent }) => {
    change({ percent: Math.max(0, Math.min(100, percent)) });
  });
  // In this phase, `checkForUpdate` ignores the result of a check that is still running.
  change({ phase: "downloading", percent: 0, failure: null });
  try {
    if (!(await call("check_install_location")).ok) throw new Problem(t("update.installLocationBlocked"));
    expectConfirmed(offerIn(await call("check_cached_update", { authToken: authToken() })));
    expectConfirmed(offerIn(await call("prepare_cached_update", { authToken: authToken() })));
    change({ phase: "installing" });
    const result = await call("install_cached_update", {
      authToken: authToken(),
      expectedVersion: confirmed.version,
    });
    if (!result.installed) {
      show(offerIn(await call("check_cached_update", { authToken: authToken() })));
      throw new Problem(t("update.releaseChanged"));
    }
    change({ phase: "ready" });
    await program.restart();
  } catch (error) {
    change({ phase: "error", failure: failureText(error, "update.install") });
  } finally {
    stopListening();
  }
}
