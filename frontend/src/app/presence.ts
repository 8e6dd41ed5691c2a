import { report } from "../account/reporter";
import { routes } from "../account/routes/client";
import { call, exists } from "../native";

interface PresencePayload {
  remoteControlEnabled: boolean;
  zelvoRunning: boolean;
  capabilities: unknown;
}

declare module "../native" {
  interface PlannedCommands {
    presence_heartbeat_start: { arguments: { token: string; payload: PresencePayload }; result: null };
    presence_heartbeat_update: { arguments: { payload: PresencePayload; immediate: boolean }; result: null };
    presence_heartbeat_stop: { arguments: Record<never, never>; result: null };
  }
}

const everyMs = 5 * 60_000;

/** What this computer offers to the user's phones. */
const payload = (): PresencePayload => ({
  remoteControlEnabled: false,
  zelvoRunning: false,
  capabilities: null,
});

/** Lets the service know that this computer is there, until the returned function is called. */
export function keepPresence(token: string): () => void {
  if (!exists("presence_heartbeat_start")) return () => {};
  const failed = (error: unknown) => report({ kind: "runtime", message: String(error), path: "presence" });
  const update = () => {
    call("presence_heartbeat_update", { payload: payload(), immediate: false }).catch(failed);
  };
  let gone = false;
  routes
    .ready()
    .then(() => (gone ? null : call("presence_heartbeat_start", { token, payload: payload() })))
    .catch(failed);
  const timer = setInterval(update, everyMs);
  window.addEventListener("focus", update);
  document.addEventListener("visibilitychange", update);
  return () => {
    gone = true;
    clearInterval(timer);
    window.removeEventListener("focus", update);
    document.removeEventListener("visibilitychange", update);
    call("presence_heartbeat_stop").catch(failed);
  };
}
