"""Plays a phone that connects to Korvel.

    phone = Phone(test)
    test.korvel.call("p2p_sync_grants", phones=[{"endpointId": phone.id, "label": "Pixel"}])
    phone.connect(test.korvel.call("p2p_start"))
    phone.send("turn.start", {"text": "…"})
    phone.next("message")
"""

import json
import os
import pathlib
import subprocess
import threading
import uuid

from korvel import patience

program = os.environ.get("KORVEL_PHONE", pathlib.Path(__file__).parents[2] / "build/korvel-phone")
hello = {"t": "hello", "protocol": 3, "app_version": "2.1", "device_label": "Pixel"}


class Phone:
    def __init__(self, test, key=None):
        self.process = subprocess.Popen([program, *([key] if key else [])], stdin=subprocess.PIPE,
                                        stdout=subprocess.PIPE, text=True)
        test.addCleanup(self.end)
        self.lines, self.changed = [], threading.Condition()
        self.reader = threading.Thread(target=self._read, daemon=True)
        self.reader.start()
        self.id = self.next("endpointId")["endpointId"]

    def connect(self, desktop, hello=hello):
        """Connects to Korvel. `desktop` is the result of "p2p_start". Returns False if Korvel refuses the phone at
        once."""
        address = desktop["addr"]["direct"][0]
        self.do("connect", address=address, desktop=desktop["endpointId"], hello=hello)
        return "connected" in self.next("connected", "lost")

    def send(self, kind, body, **more):
        message = {"v": 1, "id": str(uuid.uuid4()), "type": kind, "body": body, **more}
        self.do("send", message=message)
        return message

    def do(self, what, **details):
        """Sends a command to korvel-phone. tests/phone/main.cpp lists them."""
        self.process.stdin.write(json.dumps({"do": what, **details}) + "\n")
        self.process.stdin.flush()

    def next(self, *keys):
        """Waits for the next line of korvel-phone's output that has one of these keys, and returns it."""
        with self.changed:
            def find():
                return next((i for i, line in enumerate(self.lines) if any(key in line for key in keys)), None)
            self.changed.wait_for(lambda: find() is not None, patience)
            found = find()
            if found is None:
                raise AssertionError(f"the phone told nothing of {keys}, but {self.lines}")
            return self.lines.pop(found)

    def end(self):
        """Switches the phone off, without closing its connection."""
        if self.process.poll() is None:
            self.process.kill()
        self.process.wait()
        self.reader.join()
        self.process.stdin.close()
        self.process.stdout.close()

    def _read(self):
        for line in self.process.stdout:
            with self.changed:
                self.lines.append(json.loads(line))
                self.changed.notify_all()
