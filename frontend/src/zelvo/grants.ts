import { request } from "../account/client";
import { outage } from "../account/outage";
import { t } from "../i18n";
import { call } from "../native";
import type { AuthorizedPhoneInput } from "../native/contract";
import { listOf } from "../json";
import { session } from "../session/session";
import { settingsFile } from "../shell";
import { log } from "./log";

/** A phone that the user has let in, as the account service knows it. */
interface GrantedPhone extends AuthorizedPhoneInput {
  phoneDeviceId?: string | null;
}

const refreshMs = 30 * 60_000;
const afterRefusalMs = 60_000;
const firstRetryMs = 30_000;

let phones: GrantedPhone[] = [];
/** Whose phones they are. */
let userId: string | null = null;

// What they have sent must run also when the page was loaded anew and the account service doesn't answer.
const file = settingsFile("settings.json", { autoSave: true });
const keyOf = (userId: string) => `remoteControl.phones.${userId}`;
let stopRenewing = () => {};
let lastAfterRefusal = -Infinity;
let removals = 0;
let onRemoved = (_deviceId: string): void => {};

/** The first device id that each phone named, for where the account service knows none. */
const namedIds = new Map<string, string>();
export const noteDevice = (endpointId: string, deviceId: string) => void namedIds.set(endpointId, deviceId);

export const deviceOf = ({ endpointId, phoneDeviceId }: Omit<GrantedPhone, "label">) =>
  phoneDeviceId ?? namedIds.get(endpointId);

export const grantedPhones = () => phones;

/** Whether the device is one of them. Until a phone that the account service doesn't know has named itself, it may be. */
export const isGranted = (deviceId: string) =>
  phones.some((phone) => (deviceOf(phone) ?? deviceId) === deviceId);

/** Who is to hear of each device that the user has sent away, here or elsewhere. */
export function followRemovals(listener: typeof onRemoved) {
  onRemoved = listener;
}

async function letIn(known: GrantedPhone[]): Promise<number> {
  const before = phones.map(deviceOf);
  phones = known;
  for (const deviceId of before) if (deviceId && !isGranted(deviceId)) onRemoved(deviceId);
  const list = known.map(({ endpointId, label }) => ({ endpointId, label: label ?? null }));
  const count = await call("p2p_sync_grants", { phones: list });
  if (userId) store(userId, known);
  return count;
}

const store = (userId: string, known: GrantedPhone[]) =>
  file
    .set(
      keyOf(userId),
      known.map((phone) => ({ ...phone })),
    )
    // The next list is written anew.
    .catch(() => {});

const stored = async (userId: string) => listOf(await file.get(keyOf(userId))) as unknown as GrantedPhone[];

/** A phone that the user has sent away has to go at once, also when the account's list can't be read. */
export async function sendAway(deviceId: string) {
  removals++;
  const others = (known: GrantedPhone[]) => known.filter((phone) => deviceOf(phone) !== deviceId);
  phones = others(phones);
  onRemoved(deviceId);
  const user = session.get().current?.user.id;
  if (user) await store(user, others(await stored(user)));
  // A link that only starts gets a list that was asked for later.
  if ((await call("p2p_status")).running) await letIn(phones);
}

let lastSync: Promise<unknown> = Promise.resolve();

/** Tells the link which phones the account lets in, and gives their number; null when that is not known now. */
export function syncGrants(): Promise<number | null> {
  // One after the other: a list that arrives late would let in whom a newer one no longer names.
  const synced = lastSync.then(sync);
  lastSync = synced.catch(() => {});
  return synced;
}

async function sync(): Promise<number | null> {
  const [asked, removalsBefore] = [userId, removals];
  try {
    const known = await request<GrantedPhone[]>("GET", "/api/remote/p2p/authorized-phones");
    if (userId !== asked) return null;
    // The answer may still name whom the user has sent away since.
    return removals === removalsBefore ? await letIn(known) : await sync();
  } catch {
    if (await call("p2p_enforce_grant_freshness")) log("error", t("zelvo.grants.expired"));
    else {
      log("info", t("zelvo.grants.notRenewed"));
      const last = phones.length || !asked ? [] : await stored(asked);
      if (last.length && userId === asked && removals === removalsBefore) phones = last;
    }
    return null;
  }
}

export async function keepGrants(user: string) {
  stopGrants();
  userId = user;
  let timer: ReturnType<typeof setTimeout>;
  let retryMs = firstRetryMs;
  let isKept = true;
  const plan = (count: number | null) => {
    clearTimeout(timer);
    if (!isKept) return;
    timer = setTimeout(renew, count === null ? retryMs : refreshMs);
    retryMs = count === null ? Math.min(2 * retryMs, refreshMs) : firstRetryMs;
  };
  const renew = () => void syncGrants().then(plan, () => plan(null));
  plan(await syncGrants());
  const unwatch = outage.watch(() => {
    if (!outage.get()) renew();
  });
  stopRenewing = () => {
    isKept = false;
    clearTimeout(timer);
    unwatch();
  };
}

export function stopGrants() {
  stopRenewing();
  // The next user has phones of his own.
  userId = null;
  phones = [];
}

/** A phone was refused because nobody was let in yet: it may have been paired just now. */
export async function renewAfterRefusal() {
  if (Date.now() - lastAfterRefusal < afterRefusalMs) return;
  lastAfterRefusal = Date.now();
  const count = await syncGrants();
  if (count !== null) log("info", t("zelvo.grants.renewed", { n: count }));
}
