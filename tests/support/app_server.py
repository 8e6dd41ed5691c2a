"""Talks to a Codex app-server as the page does, over a WebSocket on loopback.

    codex = AppServer(**korvel.call("zelvo_start_runner", …))
    codex.ask("initialize", clientInfo={"name": "test", "version": "1"})
    codex.wait_for("turn/completed")
"""

import base64
import json
import os
import socket


class AppServer:
    def __init__(self, port, token, origin="app://localhost"):
        """`status` is the answer to the handshake: 101 when the door has opened."""
        self.socket = socket.create_connection(("127.0.0.1", port), 20)
        key = base64.b64encode(os.urandom(16)).decode()
        self.socket.sendall((f"GET /{token} HTTP/1.1\r\nHost: 127.0.0.1:{port}\r\nUpgrade: websocket\r\n"
                             f"Connection: Upgrade\r\nSec-WebSocket-Key: {key}\r\nSec-WebSocket-Version: 13\r\n"
                             + (f"Origin: {origin}\r\n" if origin else "") + "\r\n").encode())
        self.stream = self.socket.makefile("rb")
        self.status = int((self.stream.readline().split() or [b"", b"0"])[1])
        while self.stream.readline() not in (b"\r\n", b""):
            pass
        self.last_id, self.messages = 0, []

    def ask(self, method, /, **parameters):
        self.last_id += 1
        self._send({"id": self.last_id, "method": method, "params": parameters})
        answer = self._next(lambda message: message.get("id") == self.last_id and "method" not in message)
        assert "error" not in answer, answer
        return answer["result"]

    def tell(self, method):
        self._send({"method": method})

    def wait_for(self, method):
        return self._next(lambda message: message.get("method") == method)["params"]

    def begin_turn(self, text, folder):
        """Opens a new thread there and says the text."""
        self.ask("initialize", clientInfo={"name": "test", "version": "1"}, capabilities={"experimentalApi": True})
        self.tell("initialized")
        thread = self.ask("thread/start", cwd=str(folder), approvalPolicy="never", sandbox="danger-full-access")
        self.ask("turn/start", threadId=thread["thread"]["id"], input=[{"type": "text", "text": text}])

    def run_turn(self, text, folder):
        """The same, and gives the turn when it has ended."""
        self.begin_turn(text, folder)
        return self.wait_for("turn/completed")["turn"]

    def close(self):
        self.stream.close()
        self.socket.close()

    def _next(self, wanted):
        while not (found := next(filter(wanted, self.messages), None)):
            self.messages.append(self._read())
        self.messages.remove(found)
        return found

    def _send(self, message):
        data, mask = json.dumps(message).encode(), os.urandom(4)
        masked = bytes(byte ^ mask[i % 4] for i, byte in enumerate(data))
        self.socket.sendall(b"\x81\xfe" + len(data).to_bytes(2, "big") + mask + masked)

    def _read(self):
        text = b""
        while True:
            first, length = self._take(2)
            if length >= 126:
                length = int.from_bytes(self._take(2 if length == 126 else 8), "big")
            data = self._take(length)
            if first & 15 in (0, 1):  # Text, or more of it.
                text += data
                if first & 128:
                    return json.loads(text)

    def _take(self, count):
        data = self.stream.read(count)
        if len(data) < count:
            raise ConnectionError("the app-server has hung up")
        return data
