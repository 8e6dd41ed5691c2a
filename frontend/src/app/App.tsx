import { QueryClientProvider } from "@tanstack/react-query";
import { lazy, Suspense, useEffect } from "react";
import { queries } from "../queries";
import { session } from "../session/session";
import { SignIn } from "../signin/View";
import { Questions } from "../ui/questions";
import { Toasts } from "../ui/toasts";
import { useWatched } from "../watched";
import { ErrorBoundary } from "./ErrorBoundary";
import { FallbackChannel } from "./FallbackChannel";
import { InstallLocation } from "./InstallLocation";
import { OutageBanner } from "./OutageBanner";
import { Setup, setupPassed, useSetup } from "./setup/Setup";
import { ForcedUpdate } from "./updates/UpdateControl";
import { updates, watchForUpdates } from "./updates/updates";
import { endOutages } from "./outages";

// The sign-in appears sooner without all that comes after it.
const SignedIn = lazy(() => import("./SignedIn").then((module) => ({ default: module.SignedIn })));

/** What the main window shows. */
export function App() {
  return (
    <ErrorBoundary>
      <QueryClientProvider client={queries}>
        <Root />
        <Questions />
        <Toasts />
      </QueryClientProvider>
    </ErrorBoundary>
  );
}

function Root() {
  const { phase, current } = useWatched(session);
  const { required } = useWatched(updates);
  const isNew = useSetup();
  const restored = phase !== "restoring";
  useEffect(() => (restored ? watchForUpdates() : undefined), [restored]);
  useEffect(endOutages, []);
  useEffect(() => {
    // Who has worked with Korvel only wants to sign in again.
    if (current) setupPassed.set(true);
  }, [current]);

  if (!restored) return null;
  if (required) return <ForcedUpdate />;
  return (
    <InstallLocation>
      <div className="relative flex h-full flex-col">
        {/* What is centred would move from under the pointer: before the sign-in, it lies over the free edge. */}
        <div className={current ? "shrink-0" : "absolute inset-x-0 top-0"}>
          <OutageBanner />
        </div>
        <FallbackChannel key={current?.user.id} />
        <div className="min-h-0 flex-1 overflow-y-auto">
          {current ? (
            <Suspense>
              <SignedIn key={current.user.id} session={current} />
            </Suspense>
          ) : isNew && phase === "signedOut" ? (
            <Setup />
          ) : (
            <SignIn expired={phase === "expired"} />
          )}
        </div>
      </div>
    </InstallLocation>
  );
}
