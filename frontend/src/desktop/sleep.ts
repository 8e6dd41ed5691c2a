import { call } from "../native";
import { settingsFile } from "../shell";
import { oneByOne } from "../waiting";
import { Watched } from "../watched";

const file = settingsFile("power.json", { autoSave: true });
const inTurn = oneByOne();

/** Whether the user wants the computer to stay awake while Korvel runs. */
export const staysAwake = new Watched(false);

let awakeForPhones = false;

/** The system may not sleep while phones count on it; the display may. */
export const keepAwakeForPhones = (on: boolean) =>
  inTurn(async () => {
    awakeForPhones = on;
    await apply(staysAwake.get());
  });

/** Takes up the stored preference; what can't be read counts as "no". */
export async function restoreSleepPreference() {
  const stored = await file.get("preventAutomaticSleep").catch(() => false);
  await inTurn(() => apply(stored === true));
}

/** Fails with the old preference in force. */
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
