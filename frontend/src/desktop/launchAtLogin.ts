import { useEffect, useState } from "react";
import { launchAtLogin } from "../shell";

/** Whether Korvel starts with the user's desktop, and how to change that. */
export function useLaunchAtLogin(): [boolean, (on: boolean) => Promise<void>] {
  const [on, setOn] = useState(false);
  const read = () => launchAtLogin.isEnabled().then(setOn, () => setOn(false));
  useEffect(() => void read(), []);
  const change = async (next: boolean) => {
    setOn(next);
    await (next ? launchAtLogin.enable() : launchAtLogin.disable()).catch(read);
  };
  return [on, change];
}
