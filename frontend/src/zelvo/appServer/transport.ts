import type { AppServerEndpoint } from "../../native/contract";

/** Carries texts between the page and one app-server. */
export interface Transport {
  send(text: string): void;
  close(): void;
  onText: (text: string) => void;
  onClose: (code: number, reason: string) => void;
}

/** What is sent before the connection stands waits for it. */
export function connectTo({ port, token }: AppServerEndpoint): Transport {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/${encodeURIComponent(token)}`);
  let waiting: string[] = [];
  const transport: Transport = {
    send: (text) => {
      if (socket.readyState === WebSocket.CONNECTING) waiting.push(text);
      else socket.send(text);
    },
    close: () => socket.close(1000),
    onText: () => {},
    onClose: () => {},
  };
  socket.onopen = () => {
    for (const text of waiting) socket.send(text);
    waiting = [];
  };
  socket.onmessage = ({ data }) => transport.onText(String(data));
  socket.onclose = ({ code, reason }) => transport.onClose(code, reason);
  return transport;
}
