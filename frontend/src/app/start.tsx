import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { reportFrom, watchForFailures } from "../account/reporter";
import { routes } from "../account/routes/client";
import { codexAppQuery } from "../codex/restart";
import { codexCliQuery } from "../codex/target";
import { queries } from "../queries";
import { App } from "./App";
import { reportRenderError } from "./ErrorBoundary";
import { restoreSleepPreference } from "../desktop/sleep";
import { startTheme } from "../desktop/theme";
import { call } from "../native";
import { restoreSession } from "../signin/lifecycle";
import { keepWindowFitted } from "./windowSize";
import "../styles.css";

/** Starts the page of the main window. */
export function startMain() {
  startTheme();
  document.documentElement.classList.add("filled");
  keepWindowFitted();
  void restoreSession();
  // Start these queries early: the first page that a new user sees waits for them.
  void queries.prefetchQuery(codexAppQuery);
  void queries.prefetchQuery(codexCliQuery);
  watchForFailures();
  call("set_codex_host", { host: localStorage.getItem("korvel.codexHost") === "cli" ? "cli" : "app" }).catch(
    () => {
      // Ignore failures: the native side then uses its default.
    },
  );
  routes
    .start()
    .then(() => routes.measure())
    .catch(reportFrom("routes.start"));
  restoreSleepPreference().catch(reportFrom("sleep.restore"));

  createRoot(document.getElementById("root")!, { onCaughtError: reportRenderError }).render(
    <StrictMode>
      <App />
    </StrictMode>,
  );
}
