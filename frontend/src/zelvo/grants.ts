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
let onRemoved = async (_deviceId: string) => {};

// A list that arrives late would let in whom a newer one no longer names.
const inTurn = oneByOne();

/** The first device id that each phone named, for where the account service knows none. */
const namedIds = new Map<string, string>();

export function noteDevice(endpointId: string, deviceId: string) {
  if (namedIds.has(endpointId)) return;
  namedIds.set(endpointId, deviceId);
  inTurn(async () => userId && store(userId, await stored(userId))).catch(tell);
}

export const deviceOf = ({ endpointId, phoneDeviceId }: Omit<GrantedPhone, "label">) =>
  phoneDeviceId ?? namedIds.get(endpointId);

export const grantedPhones = () => phones;

/** Whether the device is one of them. Until a phone that the account service doesn't know has named itself, it may be. */
export const isGranted = (deviceId: string) =>
  phones.some((phone) => (deviceOf(phone) ?? deviceId) === deviceId);

/** Who ends what a device has asked for, once the user has sent it away, here or elsewhere. */
export function followRemovals(listener: typeof onRemoved) {
  onRemoved = listener;
}

function letIn(known: GrantedPhone[]): Promise<number> {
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

/** Whoever stands only on the last list has gone since, perhaps while Korvel was closed. */
async function replaceStored(userId: string, known: GrantedPhone[]) {
  const last = await stored(userId);
  const endpoints = known.map(({ endpointId }) => endpointId);
  const kept = known.map(deviceOf);
  for (const phone of last) {
    if (endpoints.includes(phone.endpointId)) continue;
    const deviceId = deviceOf(phone);
    if (deviceId && !kept.includes(deviceId)) await onRemoved(deviceId);
    // Bound anew, it may have another.
    namedIds.delete(phone.endpointId);
  }
  // Last: what has failed is tried again with the next list.
  await store(userId, known);
}

/** A phone that the user has sent away has to go at once, also when the account's list can't be read. */
export async function sendAway(deviceId: string) {
  removals++;
  const others = (known: GrantedPhone[]) => known.filter((phone) => deviceOf(phone) !== deviceId);
  phones = others(phones);
  // A link that only starts gets a list that was asked for later.
  if ((await call("p2p_status")).running) await letIn(phones);
  const user = session.get().current?.user.id;
  if (user) await replaceStored(user, others(await stored(user)));
}

/** Tells the link which phones the account lets in, and gives their number; null when that is not known now. */
export const syncGrants = (): Promise<number | null> => inTurn(sync);

async function sync(): Promise<number | null> {
  const [asked, removalsBefore] = [userId, removals];
  try {
    const known = await request<GrantedPhone[]>("GET", "/api/remote/p2p/authorized-phones");
    if (userId !== asked) return null;
    // The answer may still name whom the user has sent away since.
    if (removals !== removalsBefore) return await sync();
    const count = await letIn(known);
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

const tell = reportFrom("zelvo.grants");
