import { useEffect, useState } from "react";
import { failureText } from "../account/reporter";
import { t } from "../i18n";
import { launchAtLogin } from "../shell";
import { toast } from "../ui/toasts";

/** Returns whether Korvel starts when the user logs in to the desktop, and a function that changes it. */
export function useLaunchAtLogin(): [boolean, (on: boolean) => Promise<void>] {
  const [on, setOn] = useState(false);
  const read = () => launchAtLogin.isEnabled().then(setOn, () => setOn(false));
  useEffect(() => void read(), []);
  const change = async (next: boolean) => {
    setOn(next);
    try {
      await (next ? launchAtLogin.enable() : launchAtLogin.disable());
    } catch (error) {
      toast(t("launchAtLogin.failed", { reason: failureText(error, "launchAtLogin") }), "danger");
      await read();
    }
  };
  return [on, change];
}
