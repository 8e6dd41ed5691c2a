import type { AppServerEndpoint } from "../../native/contract";
import { pause } from "../../waiting";

/** Carries messages between the page and one Codex app-server. */
export interface Transport {
  send(text: string): void;
  close(): void;
  onText: (text: string) => void;
  onClose: (code: number, reason: string) => void;
}

const retryMs = 250;
const startLimitMs = 60_000;
const mostStarts = 3;

/**
 * Connects to an app-server. Texts that are passed to `send` before the connection is up wait until then.
 * Tries again if Codex is still starting, or has ended because another program took its port. Before each new
 * attempt, `find` returns the address of the running Codex, or starts Codex again.
 */
export function connectTo(endpoint: AppServerEndpoint, find: () => Promise<AppServerEndpoint>): Transport {
  const latest = Date.now() + startLimitMs;
  let starts = 1;
  let waiting: string[] = [];
  let socket: WebSocket;
  let closed = false;
  const transport: Transport = {
    send: (text) => {
      if (socket.readyState === WebSocket.OPEN) socket.send(text);
      else waiting.push(text);
    },
    close: () => {
      closed = true;
      socket.close(1000);
    },
    onText: () => {},
    onClose: () => {},
  };
  const open = ({ port, token }: AppServerEndpoint) => {
    let opened = false;
    socket = new WebSocket(`ws://127.0.0.1:${port}/${encodeURIComponent(token)}`);
    socket.onopen = () => {
      opened = true;
      for (const text of waiting) socket.send(text);
      waiting = [];
    };
    socket.onmessage = ({ data }) => transport.onText(String(data));
    socket.onclose = async ({ code, reason }) => {
      if (!opened) await pause(retryMs);
      const next = !opened && !closed && Date.now() < latest && (await find().catch(() => null));
      if (next && next.token !== token) starts++;
      if (next && !closed && starts <= mostStarts) open(next);
      else transport.onClose(code, reason);
    };
  };
  open(endpoint);
  return transport;
}
