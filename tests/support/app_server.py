"""Connects to an app-server that Korvel has started, in the same way as the page.

    codex = PageAppServer(**korvel.call("zelvo_start_runner", …))
    codex.begin()
    codex.talk(folder, "hello")
"""

import base64
import json
import os
import socket

from codex import AppServer


class PageAppServer(AppServer):
    def __init__(self, port, token, origin="app://localhost"):
        """Connects. `status` is the HTTP status of the WebSocket handshake: 101 if the connection was accepted."""
        self.socket = socket.create_connection(("127.0.0.1", port), 30)
        key = base64.b64encode(os.urandom(16)).decode()
        self.socket.sendall((f"GET /{token} HTTP/1.1\r\nHost: 127.0.0.1:{port}\r\nUpgrade: websocket\r\n"
                             f"Connection: Upgrade\r\nSec-WebSocket-Key: {key}\r\nSec-WebSocket-Version: 13\r\n"
                             + (f"Origin: {origin}\r\n" if origin else "") + "\r\n").encode())
        self.stream = self.socket.makefile("rb")
        self.status = int((self.stream.readline().split() or [b"", b"0"])[1])
        while self.stream.readline() not in (b"\r\n", b""):
            pass

    def stop(self):
        self.stream.close()
        self.socket.close()

    def wait_for(self, wanted):
        while not wanted(message := self._read()):
            pass
        return message

    def _send(self, message):
        data, mask = json.dumps(message).encode(), os.urandom(4)
        masked = bytes(byte ^ mask[i % 4] for i, byte in enumerate(data))
        self.socket.sendall(b"\x81\xfe" + len(data).to_bytes(2, "big") + mask + masked)

    def _read(self):
        text = b""
        while True:
            first, length = self.stream.read(2)
            if length >= 126:
                length = int.from_bytes(self.stream.read(2 if length == 126 else 8), "big")
            data = self.stream.read(length)
            if first & 15 in (0, 1):  # A text frame or its continuation.
                text += data
                if first & 128:
                    return json.loads(text)
