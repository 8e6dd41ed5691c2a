import type { AppServerEndpoint } from "../../native/contract";

/** Carries texts between the page and one app-server. */
export interface Transport {
  send(text: string): void;
  close(): void;
  onText: (text: string) => void;
  onClose: (code: number, reason: string) => void;
}

const retryMs = 250;
const startLimitMs = 30_000;

/** What is sent before the connection stands waits for it. Codex may still be starting: then it is tried again. */
export function connectTo({ port, token }: AppServerEndpoint): Transport {
  const latest = Date.now() + startLimitMs;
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
  const open = () => {
    let opened = false;
    socket = new WebSocket(`ws://127.0.0.1:${port}/${encodeURIComponent(token)}`);
    socket.onopen = () => {
      opened = true;
      for (const text of waiting) socket.send(text);
      waiting = [];
    };
    socket.onmessage = ({ data }) => transport.onText(String(data));
    socket.onclose = ({ code, reason }) => {
      if (opened || closed || Date.now() > latest) transport.onClose(code, reason);
      else setTimeout(() => (closed ? transport.onClose(code, reason) : open()), retryMs);
    };
  };
  open();
  return transport;
}
