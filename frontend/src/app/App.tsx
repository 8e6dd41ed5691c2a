import { QueryClientProvider } from "@tanstack/react-query";
import { lazy, Suspense, useEffect } from "react";
import { queries } from "../queries";
import { session } from "../session/session";
import { SignIn } from "../signin/View";
import { Questions } from "../ui/questions";
import { Toasts } from "../ui/toasts";
import { useWatched } from "../watched";
import { ErrorBoundary } from "./ErrorBoundary";
import { InstallLocation } from "./InstallLocation";
import { OutageBanner } from "./OutageBanner";
import { Setup, setupPassed, useSetup } from "./setup/Setup";
import { ForcedUpdate } from "./updates/UpdateControl";
import { updates, watchForUpdates } from "./updates/updates";
import { endOutages } from "./outages";

// Loaded separately, so that the sign-in appears sooner.
const SignedIn = lazy(() => import("./SignedIn").then((module) => ({ default: module.SignedIn })));

/** The content of the main window. */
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
    // The setup page is for new users. Don't show it when this user signs out.
    if (current) setupPassed.set(true);
  }, [current]);

  if (!restored) return null;
  if (required) return <ForcedUpdate />;
  return (
    <InstallLocation>
      {current ? (
        <Suspense>
          <SignedIn key={current.user.id} session={current} />
        </Suspense>
      ) : (
        <div className="relative h-full">
          {isNew && phase === "signedOut" ? <Setup /> : <SignIn expired={phase === "expired"} />}
          {/* Placed over the page's lower edge: in the normal flow, it would move the centred content. */}
          <div className="absolute inset-x-0 bottom-0">
            <OutageBanner />
          </div>
        </div>
      )}
    </InstallLocation>
  );
}
