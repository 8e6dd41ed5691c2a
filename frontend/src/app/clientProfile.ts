import { request } from "../account/client";
import { staysAwake } from "../desktop/sleep";
import { call } from "../native";
import { type Json, settingsFile } from "../shell";

const firstAfterMs = 30_000;
const everyMs = 60 * 60_000;
const againAfterMs = 6 * 60 * 60_000;
const settings = settingsFile("settings.json", { autoSave: true });
const zelvoSettings = ["enabled", "autoStart", "allowedProjects", "allowedCwds"];

/**
 * Regularly sends Korvel's settings on this computer to the account service, to help customer support. Stops
 * when the returned function is called.
 */
export function reportClientProfile(userId: string): () => void {
  // Ignore failures: the next run tries again.
  const run = () => void sendProfile(userId).catch(() => {});
  const first = setTimeout(run, firstAfterMs);
  const timer = setInterval(run, everyMs);
  return () => {
    clearTimeout(first);
    clearInterval(timer);
  };
}

async function sendProfile(userId: string) {
  const parts = {
    env: await optional(call("client_profile_env")),
    relay: await optional(call("read_relay_status")),
    customRelay: await optional(call("read_custom_relay_config", { ownerUserId: userId })),
    zelvo: await optional(readZelvoSettings(userId)),
  };
  if (canonical(parts) === "{}") return;
  const payload = canonical({ ...parts, preventAutomaticSleep: staysAwake.get() });
  const key = `korvel.clientProfile.v1.${userId}`;
  if (!isDue(localStorage.getItem(key), payload, Date.now())) return;
  await request("POST", "/api/account/devices/profile", { body: JSON.parse(payload) });
  localStorage.setItem(key, JSON.stringify({ payload, at: Date.now() }));
}

/** Returns undefined if `part` can't be read, so that the profile is sent without it instead of not at all. */
const optional = <Value>(part: Promise<Value>) => part.catch(() => undefined);

async function readZelvoSettings(userId: string) {
  const read = async (name: string) => [name, await settings.get(`remoteControl.${name}.${userId}`)] as const;
  return Object.fromEntries(await Promise.all(zelvoSettings.map(read)));
}

/**
 * Returns whether to send the settings to the account service again. That is due after a change, after six
 * hours, or if the computer's clock was set back.
 */
function isDue(last: string | null, payload: string, now: number) {
  try {
    const { payload: sent, at } = JSON.parse(last ?? "{}");
    return sent !== payload || !(now >= at && now - at < againAfterMs);
  } catch {
    return true;
  }
}

/** Returns JSON with sorted keys on every level, so that equal profiles give equal texts. */
function canonical(value: unknown): string {
  return JSON.stringify(value, (_, part: Json) =>
    part && typeof part === "object" && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  );
}
