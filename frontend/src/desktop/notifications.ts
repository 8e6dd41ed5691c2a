import { notifications } from "../shell";

let asked = false;

/** Asks the user at most once. */
export async function mayNotify(): Promise<boolean> {
  if (await notifications.isGranted()) return true;
  if (asked) return false;
  asked = true;
  return (await notifications.request()) === "granted";
}
