import { request } from "../account/client";
import { outage } from "../account/outage";
import { reportFrom } from "../account/reporter";
import { t } from "../i18n";
import { call } from "../native";
import type { AuthorizedPhoneInput } from "../native/contract";
import { listOf } from "../json";
import { session } from "../session/session";
import { settingsFile } from "../shell";
import { oneByOne } from "../waiting";
import { log } from "./log";

/** A phone that the user has authorized, as the account service describes it. */
interface GrantedPhone extends AuthorizedPhoneInput {
  phoneDeviceId?: string | null;
}

const refreshMs = 30 * 60_000;
const afterRefusalMs = 60_000;
const firstRetryMs = 30_000;

let phones: GrantedPhone[] = [];
/** The user to whom `phones` belong. */
let userId: string | null = null;

// The authorized phones are also stored in a file. If the account service doesn't answer after the page was
// reloaded, this file tells whose operations may run.
const file = settingsFile("settings.json", { autoSave: true });
const keyOf = (userId: string) => `remoteControl.phones.${userId}`;
let stopRenewing = () => {};
let lastAfterRefusal = -Infinity;
let removals = 0;
let onRemoved = async (_deviceId: string) => {};

// Handle one list of phones at a time. Otherwise, an old list that arrives late could authorize phones that
// the user has removed.
const inTurn = oneByOne();

/**
 * The first device id that each phone has sent, by the phone's `endpointId`. Used if the account service
 * doesn't know the phone's device id.
 */
const namedIds = new Map<string, string>();

export function noteDevice(endpointId: string, deviceId: string) {
  if (namedIds.has(endpointId)) return;
  namedIds.set(endpointId, deviceId);
  inTurn(async () => userId && store(userId, await stored(userId))).catch(tell);
}

export const deviceOf = ({ endpointId, phoneDeviceId }: Omit<GrantedPhone, "label">) =>
  phoneDeviceId ?? namedIds.get(endpointId);

export const grantedPhones = () => phones;

/**
 * Returns whether the device is an authorized phone. If the device id of an authorized phone isn't known yet,
 * returns true for every device, because any of them could be that phone.
 */
export const isGranted = (deviceId: string) =>
  phones.some((phone) => (deviceOf(phone) ?? deviceId) === deviceId);

/** Sets the function that cancels a phone's operations after the user has removed the phone. */
export function followRemovals(listener: typeof onRemoved) {
  onRemoved = listener;
}

function authorizePhones(known: GrantedPhone[]): Promise<number> {
  phones = known;
  const list = known.map(({ endpointId, label }) => ({ endpointId, label: label ?? null }));
  return call("p2p_sync_grants", { phones: list });
}

const store = (userId: string, known: GrantedPhone[]) =>
  file.set(
    keyOf(userId),
    known.map((phone) => ({ ...phone, phoneDeviceId: deviceOf(phone) ?? null })),
  );

async function stored(userId: string) {
  const known = listOf(await file.get(keyOf(userId))) as unknown as GrantedPhone[];
  for (const { endpointId, phoneDeviceId } of known)
    if (phoneDeviceId && !namedIds.has(endpointId)) namedIds.set(endpointId, phoneDeviceId);
  return known;
}

/**
 * Stores a new list of phones. Phones that are missing in it were removed, so their operations are cancelled.
 */
async function replaceStored(userId: string, known: GrantedPhone[]) {
  const last = await stored(userId);
  const endpoints = known.map(({ endpointId }) => endpointId);
  const kept = known.map(deviceOf);
  for (const phone of last) {
    if (endpoints.includes(phone.endpointId)) continue;
    const deviceId = deviceOf(phone);
    if (deviceId && !kept.includes(deviceId)) await onRemoved(deviceId);
    // Forget the removed phone's device id, because the phone may have another one if it is authorized again.
    namedIds.delete(phone.endpointId);
  }
  // Store the new list last: if cancelling fails above, the old list stays, and the next call cancels again.
  await store(userId, known);
}

/** Removes a phone at once, even if the account service can't be reached. */
export async function removePhone(deviceId: string) {
  removals++;
  const others = (known: GrantedPhone[]) => known.filter((phone) => deviceOf(phone) !== deviceId);
  phones = others(phones);
  // If Korvel is accepting phones at the moment, make it refuse the removed phone at once. If not, it reads
  // the list of authorized phones again when it next accepts phones.
  if ((await call("p2p_status")).running) await authorizePhones(phones);
  const user = session.get().current?.user.id;
  if (user) await replaceStored(user, others(await stored(user)));
}

/**
 * Reads the list of authorized phones from the account service, so that these phones can connect. Returns the
 * number of phones, or null if that fails.
 */
export const syncGrants = (): Promise<number | null> => inTurn(sync);

async function sync(): Promise<number | null> {
  const [asked, removalsBefore] = [userId, removals];
  try {
    const known = await request<GrantedPhone[]>("GET", "/api/remote/p2p/authorized-phones");
    if (userId !== asked) return null;
    // Ask again if the user has removed a phone in the meantime: the answer may still contain that phone.
    if (removals !== removalsBefore) return await sync();
    const count = await authorizePhones(known);
    if (asked) await replaceStored(asked, known).catch(tell);
    return count;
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
  // Forget the phones, because the next user has other ones.
  userId = null;
  phones = [];
}

/**
 * Called if a phone was refused because no phone was authorized. Reads the list of authorized phones again,
 * because the user may just have added this phone.
 */
export async function renewAfterRefusal() {
  if (Date.now() - lastAfterRefusal < afterRefusalMs) return;
  lastAfterRefusal = Date.now();
  const count = await syncGrants();
  if (count !== null) log("info", t("zelvo.grants.renewed", { n: count }));
}

const tell = reportFrom("zelvo.grants");
