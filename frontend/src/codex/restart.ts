import { queryOptions } from "@tanstack/react-query";
import { call } from "../native";
import { OfUser } from "../session/session";
import { Watched } from "../watched";

/**
 * Why the user should restart the ChatGPT application: Korvel's service was switched "on" or "off", the proxy
 * has a new "port", or the user wants to "open" the application while it is already running.
 */
export type RestartReason = "on" | "off" | "port" | "open";

/** Reads whether the ChatGPT application is installed. The application contains a Codex of its own. */
export const codexAppQuery = queryOptions({
  queryKey: ["codex-app"],
  queryFn: () => call("detect_codex_app"),
  staleTime: Infinity,
});

/** Returns whether the ChatGPT application is running, or false if the native side can't tell. */
const isAppRunning = () => call("codex_app_running").catch(() => false);

/** Offers to restart the ChatGPT application: its Codex reads the configuration only when it starts. */
export const codexRestart = {
  /**
   * Why Codex needs a restart, or null if it doesn't: "switch" if Korvel's service was switched on or off, or
   * its proxy has a new port, since Codex started; "settings" if anything else has changed since the ChatGPT
   * application started.
   */
  needed: new Watched<"switch" | "settings" | null>(null),

  /**
   * Suggests a restart if the ChatGPT application is running. Call this after changing settings that Codex
   * reads only when it starts. For Codex in a terminal, suggests nothing, because Korvel can't tell whether it
   * was restarted since.
   */
  async noteSettings() {
    if (await isAppRunning()) codexRestart.needed.set("settings");
  },

  /** Forgets changed settings if the ChatGPT application has ended, because it reads them at its next start. */
  async forgetSettings() {
    if (!(await isAppRunning()) && codexRestart.needed.get() === "settings") codexRestart.needed.set(null);
  },

  /** The reason that the restart dialog gives, or null if the dialog is closed. */
  dialog: new OfUser<RestartReason | null>(null),

  /**
   * Opens the restart dialog if the ChatGPT application is running. Returns whether the application is
   * running.
   */
  async offer(reason: RestartReason): Promise<boolean> {
    const running = await isAppRunning();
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
