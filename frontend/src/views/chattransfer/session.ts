import { useEffect, useState } from "react";
import { failureText } from "../../account/reporter";
import { call } from "../../native";
import type { LanTransferOffer, TransferStatus } from "../../native/contract";

const pauseMs = 1000;
const isOver = ({ status }: TransferStatus) => status === "completed" || status === "expired";

/** Returns the state of a transfer. Reads it every second until the transfer is over. */
export function useTransferStatus({ sessionId, expiresAt, conversationCount }: LanTransferOffer) {
  const [state, setState] = useState<TransferStatus>({
    status: "waiting",
    completed: 0,
    total: conversationCount,
    expiresAt,
  });
  const [failure, setFailure] = useState<string>();
  const over = isOver(state);
  useEffect(() => {
    if (over) return;
    let shown = true;
    const ask = async () => {
      try {
        const now = await call("codex_chat_transfer_status", { sessionId });
        if (!shown) return;
        setState(now);
        setFailure(undefined);
      } catch (error) {
        if (shown) setFailure(failureText(error, "chatTransfer.lanStatus"));
      }
    };
    void ask();
    const timer = setInterval(ask, pauseMs);
    return () => {
      shown = false;
      clearInterval(timer);
    };
  }, [sessionId, over]);
  return { ...state, over, failure };
}
