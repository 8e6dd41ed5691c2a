import { call } from "../native";
import { notifications } from "../shell";

let asked = false;

/** Returns whether system notifications are allowed. Asks the user for permission at most once. */
export async function mayNotify(): Promise<boolean> {
  if (await notifications.isGranted()) return true;
  if (asked) return false;
  asked = true;
  return (await notifications.request()) === "granted";
}

/** Shows a system notification about what a phone does on this computer. */
export function notify(kind: string, title: string, body: string, dedupeKey: string | null = null) {
  call("notify_local", { input: { kind, title, body, dedupeKey } }).catch(() => {
    // Ignore failures: the user may have switched notifications off.
  });
}
