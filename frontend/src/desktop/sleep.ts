import { call } from "../native";
import { settingsFile } from "../shell";
import { oneByOne } from "../waiting";
import { Watched } from "../watched";

const file = settingsFile("power.json", { autoSave: true });
const inTurn = oneByOne();

/** Whether the user wants the computer to stay awake while Korvel runs. */
export const staysAwake = new Watched(false);

let awakeForPhones = false;

/** Keeps the computer awake while phones rely on it. The display may still turn off. */
export const keepAwakeForPhones = (on: boolean) =>
  inTurn(async () => {
    awakeForPhones = on;
    await apply(staysAwake.get());
  });

/**
 * Keeps the computer awake if the user has chosen that before. If the stored choice can't be read, the
 * computer may sleep.
 */
export async function restoreSleepPreference() {
  const stored = await file.get("preventAutomaticSleep").catch(() => false);
  await inTurn(() => apply(stored === true));
}

/**
 * Changes whether the computer stays awake while Korvel runs. If that fails, restores the old setting and
 * throws.
 */
export function stayAwake(on: boolean) {
  return inTurn(async () => {
    const before = staysAwake.get();
    await file.set("preventAutomaticSleep", on);
    try {
      await apply(on);
    } catch (failure) {
      await file.set("preventAutomaticSleep", before);
      throw failure;
    }
  });
}

async function apply(on: boolean) {
  await call("set_prevent_sleep", { system: on || awakeForPhones, display: on });
  staysAwake.set(on);
}
