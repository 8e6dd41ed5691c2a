import { call } from "../native";
import { notifications } from "../shell";

let asked = false;

/** Asks the user at most once. */
export async function mayNotify(): Promise<boolean> {
  if (await notifications.isGranted()) return true;
  if (asked) return false;
  asked = true;
  return (await notifications.request()) === "granted";
}

/** Tells who sits at the computer what a phone does there. */
export function notify(kind: string, title: string, body: string, dedupeKey: string | null = null) {
  call("notify_local", { input: { kind, title, body, dedupeKey } }).catch(() => {
    // Notifications may be switched off.
  });
}
