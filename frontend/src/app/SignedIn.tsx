import { Suspense, useEffect, useLayoutEffect, useRef } from "react";
import { useWorkspace } from "../account/overview";
import { report } from "../account/reporter";
import type { EndpointChange } from "../account/routes/client";
import { CodexButton } from "../codex/CodexButton";
import { useCodexHost } from "../codex/target";
import { t } from "../i18n";
import { appDialog, listenForRequests, place } from "../navigation";
import { MenuPrompt } from "../service/MenuPrompt";
import { ServiceDialogs } from "../service/ServiceDialogs";
import { useTrayAccount } from "../service/tray";
import { runService } from "../service/watch";
import { leaveTeam } from "../service/workspace";
import type { Session } from "../session/session";
import { Loading } from "../ui/states";
import { useWatched } from "../watched";
import { followService } from "../zelvo/standby";
import { AboutDialog } from "./AboutDialog";
import { reportClientProfile } from "./clientProfile";
import { serveCommandLine } from "./commandLine/controller";
import { ErrorBoundary } from "./ErrorBoundary";
import { FallbackChannel } from "./FallbackChannel";
import { followNotifications, followTeamMessages } from "./notifications";
import { OutageBanner } from "./OutageBanner";
import { keepPresence } from "./presence";
import { RedeemDialog } from "./RedeemDialog";
import { Sidebar } from "./Sidebar";
import { SupportDialog } from "./SupportDialog";
import { UpdateControl } from "./updates/UpdateControl";
import { views } from "./views";

const dialogs = { about: AboutDialog, support: SupportDialog, redeem: RedeemDialog };

/** The application for a signed-in user: the side bar, the open view, and the dialogs over them. */
export function SignedIn({ session: { token, user } }: { session: Session }) {
  useEffect(() => keepPresence(token), [token]);
  useEffect(() => reportClientProfile(user.id), [user.id]);
  useEffect(listenForRequests, []);
  useEffect(followTeamMessages, []);
  useEffect(reportRouteChanges, []);
  useEffect(runService, []);
  useEffect(followService, []);
  useEffect(serveCommandLine, []);
  useTrayAccount();
  useCodexHost();
  const { gone } = useWorkspace();
  useEffect(() => {
    if (gone) void leaveTeam();
  }, [gone]);
  useEffect(followNotifications, []);

  const dialog = useWatched(appDialog);
  const Dialog = dialog && dialogs[dialog];
  return (
    <div className="flex h-full">
      <Sidebar />
      {/* Banners appear at any time. Below the view, they don't move what the user is about to click. */}
      <div className="flex min-w-0 flex-1 flex-col">
        <OpenView />
        <OutageBanner />
        <FallbackChannel />
      </div>
      <ServiceDialogs />
      <MenuPrompt />
      {Dialog && <Dialog onClose={() => appDialog.set(null)} />}
    </div>
  );
}

function OpenView() {
  const open = useWatched(place);
  const { view, target, visit } = open;
  const View = views[view] ?? views.overview!;
  const room = useRef<HTMLElement>(null);
  const scrolled = useRef<Partial<Record<typeof view, number>>>({});
  useLayoutEffect(() => {
    room.current!.scrollTop = scrolled.current[view] ?? 0;
  }, [view]);
  // Focus the new view, so that the scroll keys act on it and not on the side bar.
  useEffect(() => {
    if (!room.current!.contains(document.activeElement)) room.current!.focus({ preventScroll: true });
  }, [open]);
  return (
    <main
      ref={room}
      tabIndex={-1}
      onScroll={(event) => (scrolled.current[view] = event.currentTarget.scrollTop)}
      className="min-h-0 flex-1 overflow-y-auto outline-none"
    >
      <div className="mx-auto max-w-5xl px-8 py-7">
        <div className="float-right mb-2 ml-2 flex gap-2">
          <UpdateControl />
          <CodexButton main={view === "overview"} />
        </div>
        {/* If the view can't be drawn, the side bar stays, with the other views and the service's switch. */}
        <ErrorBoundary key={visit}>
          <Suspense fallback={<Loading />}>
            <View target={target} />
          </Suspense>
        </ErrorBoundary>
      </div>
    </main>
  );
}

function reportRouteChanges() {
  const handle = (event: Event) => {
    const { kind, originChanged, reason } = (event as CustomEvent<EndpointChange>).detail;
    if (!originChanged) return;
    const message = t(kind === "backup" ? "route.onBackup" : "route.onPrimary");
    report({ kind: "network", message, detail: reason });
  };
  window.addEventListener("korvel:api-endpoint-changed", handle);
  return () => window.removeEventListener("korvel:api-endpoint-changed", handle);
}
