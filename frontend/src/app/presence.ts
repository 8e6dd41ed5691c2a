import { reportFrom } from "../account/reporter";
import { routes } from "../account/routes/client";
import { call } from "../native";
import { presence } from "../zelvo/presence";

const everyMs = 5 * 60_000;

/** Lets the service know that this computer is there, until the returned function is called. */
export function keepPresence(token: string): () => void {
  const failed = reportFrom("presence");
  const send = (immediate: boolean) =>
    void call("presence_heartbeat_update", { payload: presence.get(), immediate }).catch(failed);
  const update = () => send(false);
  let gone = false;
  routes
    .ready()
    .then(() => (gone ? null : call("presence_heartbeat_start", { token, payload: presence.get() })))
    .catch(failed);
  const timer = setInterval(update, everyMs);
  // Phones see at once what they can do here.
  const stopWatching = presence.watch(() => send(true));
  window.addEventListener("focus", update);
  document.addEventListener("visibilitychange", update);
  return () => {
    gone = true;
    clearInterval(timer);
    stopWatching();
    window.removeEventListener("focus", update);
    document.removeEventListener("visibilitychange", update);
    call("presence_heartbeat_stop").catch(failed);
  };
}
