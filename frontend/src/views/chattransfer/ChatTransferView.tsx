import { useQuery } from "@tanstack/react-query";
import { useEffect, useRef, useState } from "react";
import { failureText } from "../../account/reporter";
import { call } from "../../native";
import type { ImportReport, LanTransferOffer, TransferThread } from "../../native/contract";
import { session } from "../../session/session";
import { useWatched } from "../../watched";
import { Cleanup } from "./Cleanup";
import { Home } from "./Home";
import { Preparing } from "./Preparing";
import { Receiving } from "./Receiving";
import { Selection } from "./Selection";
import { Sending } from "./Sending";

type Screen =
  | { name: "home" }
  | { name: "selection"; chosen: readonly string[] }
  | { name: "preparing"; threads: TransferThread[] }
  | { name: "sending"; threads: TransferThread[]; offer: LanTransferOffer }
  | { name: "receiving"; offer: LanTransferOffer }
  | { name: "cleanup" };

/** Sends Codex's threads to a phone, receives threads from a phone, and deletes archived threads. */
export default function ChatTransferView() {
  const accountId = useWatched(session).current?.user.id ?? "";
  const threads = useQuery({
    queryKey: ["chatTransfer.list"],
    queryFn: () => call("list_codex_transfer_threads"),
    // Always read the list again, because Codex may have written to its threads since.
    staleTime: 0,
  });
  const [screen, setScreen] = useState<Screen>({ name: "home" });
  const [starting, setStarting] = useState(false);
  const [failure, setFailure] = useState<string>();
  const [reports, setReports] = useState<ImportReport[]>([]);

  // The running transfer. It is cancelled when the user leaves this page, because it can't be stopped from
  // any other page.
  const open = useRef<{ gone: boolean; id?: string }>({ gone: false });
  const cancel = (id = open.current.id) => {
    open.current.id = undefined;
    // Ignore failures: the transfer may have ended by itself.
    if (id) call("cancel_codex_chat_transfer", { sessionId: id }).catch(() => {});
  };
  useEffect(() => {
    open.current.gone = false;
    return () => {
      open.current.gone = true;
      cancel();
    };
  }, []);

  const goHome = () => {
    cancel();
    setScreen({ name: "home" });
  };

  /** Starts a transfer. Returns nothing if that fails, or if the user has left the page meanwhile. */
  const start = async (path: string, begin: () => Promise<LanTransferOffer>) => {
    setStarting(true);
    setFailure(undefined);
    try {
      const offer = await begin();
      if (open.current.gone) return cancel(offer.sessionId);
      open.current.id = offer.sessionId;
      return offer;
    } catch (error) {
      setFailure(failureText(error, path));
    } finally {
      setStarting(false);
    }
  };
  const send = async (threads: TransferThread[]) => {
    if (starting) return;
    const threadIds = threads.map(({ id }) => id);
    setScreen({ name: "preparing", threads });
    const offer = await start("chatTransfer.startLan", () =>
      call("start_codex_chat_transfer", { threadIds, accountId }),
    );
    setScreen(offer ? { name: "sending", threads, offer } : { name: "selection", chosen: threadIds });
  };
  const receive = async () => {
    if (starting) return;
    setReports([]);
    const offer = await start("chatTransfer.startReceive", () =>
      call("start_codex_chat_receive", { accountId }),
    );
    if (offer) setScreen({ name: "receiving", offer });
  };
  const finishImport = (report: ImportReport) => {
    setReports((before) => [...before, report]);
    void threads.refetch();
  };

  switch (screen.name) {
    case "home":
      return (
        <Home
          threads={threads}
          reports={reports}
          failure={failure}
          starting={starting}
          onReceive={receive}
          onSend={() => {
            setFailure(undefined);
            setScreen({ name: "selection", chosen: [] });
          }}
          onCleanup={() => setScreen({ name: "cleanup" })}
        />
      );
    case "selection":
      return (
        <Selection threads={threads} failure={failure} chosen={screen.chosen} onNext={send} onBack={goHome} />
      );
    case "preparing":
      return <Preparing total={screen.threads.length} />;
    case "sending":
      return (
        <Sending
          {...screen}
          onDone={goHome}
          onReselect={() => {
            cancel();
            setScreen({ name: "selection", chosen: screen.threads.map(({ id }) => id) });
          }}
        />
      );
    case "receiving":
      return <Receiving offer={screen.offer} reports={reports} onImported={finishImport} onDone={goHome} />;
    case "cleanup":
      return <Cleanup onBack={goHome} />;
  }
}
