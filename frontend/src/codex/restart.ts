import { queryOptions } from "@tanstack/react-query";
import { call } from "../native";
import { OfUser } from "../session/session";
import { Watched } from "../watched";

/** Why the ChatGPT application should start anew. */
export type RestartReason = "on" | "off" | "port" | "open";

/** The ChatGPT application, which carries a Codex of its own. */
export const codexAppQuery = queryOptions({
  queryKey: ["codex-app"],
  queryFn: () => call("detect_codex_app"),
  staleTime: Infinity,
});

/** Codex reads its configuration only when it starts. */
export const codexRestart = {
  /** What a running Codex doesn't know yet: that the service was switched, or other settings. */
  needed: new Watched<"switch" | "settings" | null>(null),

  /** The open dialog. */
  dialog: new OfUser<RestartReason | null>(null),

  /** Opens the dialog if the ChatGPT application runs, and tells whether it does. */
  async offer(reason: RestartReason): Promise<boolean> {
    // Where applications can't be looked for, there are none.
    const running = await call("codex_app_running").catch(() => false);
    if (running) codexRestart.dialog.set(reason);
    return running;
  },

  async restart() {
    const { reconnected, detail } = await call("restart_codex_app");
    if (!reconnected) throw detail;
    codexRestart.needed.set(null);
    codexRestart.dialog.set(null);
  },
};
