import { reportFrom } from "../account/reporter";
import { routes } from "../account/routes/client";
import { call } from "../native";
import { watchAttention } from "../watched";
import { presence } from "../zelvo/presence";

const everyMs = 5 * 60_000;

/** Tells the account service that this computer is online, until the returned function is called. */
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
  // Send changes at once, so that phones see immediately what they can do on this computer.
  const undo = [presence.watch(() => send(true)), watchAttention(update)];
  return () => {
    gone = true;
    clearInterval(timer);
    undo.forEach((stop) => stop());
    call("presence_heartbeat_stop").catch(failed);
  };
}
