"""Drives the application without a window, in a home folder of its own.

    class Power(KorvelTest):
        def test_what_it_proves(self):
            self.assertIsNone(self.korvel.call("set_prevent_sleep", system=False, display=False))
            self.korvel.wait_for("network-proxy-changed")

The application starts when a test first uses `self.korvel`. Before that, the test can write files for the application
below `self.home`, and set its variables in `self.environment`. `self.program` writes a script into the first folder of
its PATH.
"""

import contextlib
import json
import os
import pathlib
import shutil
import socket
import subprocess
import tempfile
import threading
import time
import unittest

runner = os.environ.get("KORVEL_COMMANDS", pathlib.Path(__file__).parents[2] / "build/korvel-commands")

# How many seconds a test waits for something that must happen. Only a failing test waits so long, even on a busy
# machine.
patience = 120


@contextlib.contextmanager
def another_user():
    """Sockets that are opened in this context belong to another user. Needs root."""
    os.seteuid(65534)
    try:
        yield
    finally:
        os.seteuid(0)


class Refused(Exception):
    """The call was rejected; its text is what the user would read."""


class PendingCall:
    """A call of a command that may still be running."""

    def __init__(self, korvel, number):
        self.korvel, self.number = korvel, number

    def result(self):
        line = self.korvel.next_line(lambda line: line.get("id") == self.number)
        if "error" in line:
            raise Refused(line["error"])
        return line["result"]


class Korvel:
    def __init__(self, environment, launch_prefix=()):
        self.process = subprocess.Popen([*launch_prefix, runner], env=environment, stdin=subprocess.PIPE,
                                        stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True)
        self.lines, self.errors, self.calls = [], "", 0
        self.changed = threading.Condition()
        self.readers = [threading.Thread(target=read, daemon=True) for read in (self._read_lines, self._read_errors)]
        for reader in self.readers:
            reader.start()

    def call(self, command, /, window="main", **arguments):
        """Calls a command and returns its result. Raises Refused."""
        return self.start(command, window, **arguments).result()

    def start(self, command, /, window="main", **arguments):
        """Calls a command without waiting for its result."""
        return self._send({"command": command, "args": arguments, "window": window})

    def user(self, action, **details):
        """Acts as the user: "close_window" (window), "choose_tray_item" (item), "start_again", "put_panel" (height),
        "answer" (button)."""
        self._send({"user": action, **details}).result()

    def _send(self, line):
        self.calls += 1
        line["id"] = self.calls
        self.process.stdin.write(json.dumps(line) + "\n")
        self.process.stdin.flush()
        return PendingCall(self, self.calls)

    def wait_for(self, event, where=lambda payload: True):
        """Waits for the next event of that name and returns its payload. Returns each event only once."""
        def wanted(line):
            return line.get("event") == event and where(line["payload"])
        return self.next_line(wanted)["payload"]

    def events(self, event):
        """Returns the payloads of all received events of that name, except those that `wait_for` has returned."""
        with self.changed:
            return [line["payload"] for line in self.lines if line.get("event") == event]

    def quit(self):
        """Quits the application as the user does. Returns its exit status."""
        with contextlib.suppress(BrokenPipeError):  # The application may have ended before it read everything.
            self.process.stdin.close()
        try:
            status = self.process.wait(patience)
        except subprocess.TimeoutExpired:
            self.process.kill()
            self.process.wait()
            raise
        finally:
            for reader in self.readers:
                reader.join(patience)
            self.process.stdout.close()
            self.process.stderr.close()
        return status

    def next_line(self, wanted):
        with self.changed:
            def find():
                return next((i for i, line in enumerate(self.lines) if wanted(line)), None)
            self.changed.wait_for(lambda: find() is not None or self.process.poll() is not None, patience)
            found = find()
            if found is None:
                raise AssertionError(f"nothing came. Lines: {self.lines[-5:]}, errors: {self.errors[-2000:]}")
            return self.lines.pop(found)

    def _read_lines(self):
        for line in self.process.stdout:
            with self.changed:
                self.lines.append(json.loads(line))
                self.changed.notify_all()
        self.process.wait()
        with self.changed:
            self.changed.notify_all()

    def _read_errors(self):
        for line in self.process.stderr:
            self.errors += line


class KorvelTest(unittest.TestCase):
    maxDiff = None

    def setUp(self):
        folder = tempfile.TemporaryDirectory(prefix="korvel-test-")
        self.addCleanup(folder.cleanup)
        self.home = pathlib.Path(folder.name)
        self.data = self.home / "Library/Application Support/com.brellan.desktop"
        self.cache = self.home / "Library/Caches/com.brellan.desktop"
        self.logs = self.home / "Library/Logs/com.brellan.desktop"
        self.codex_home = self.home / ".codex"
        self.programs = self.home / "programs"
        self.programs.mkdir()
        self.environment = {
            "HOME": str(self.home),
            "CODEX_HOME": str(self.codex_home),
            "PATH": f"{self.programs}:/usr/bin:/bin",
            "LANG": "C.UTF-8",
            "DBUS_SESSION_BUS_ADDRESS": "disabled:",
            "DBUS_SYSTEM_BUS_ADDRESS": "disabled:",
            "GSETTINGS_BACKEND": "memory",
        }
        self.launch_prefix = ()  # Comes before the application's own command, such as ("unshare", "-n").
        self._korvel = None

    @property
    def korvel(self):
        if not self._korvel:
            self._korvel = Korvel(self.environment, self.launch_prefix)
            self.addCleanup(self.stop_korvel)
        return self._korvel

    def stop_korvel(self):
        """Quits the application. It starts again when the test next uses `self.korvel`."""
        korvel, self._korvel = self._korvel, None
        if korvel:
            korvel.quit()

    def check_nobody_can_take(self, port):
        """Checks as root that no other user can listen at the port."""
        if os.geteuid() == 0:
            with another_user(), self.assertRaises(OSError), socket.create_server(("127.0.0.1", port)):
                pass

    def taken_after_reboot(self, port, listens=True):
        """Simulates a reboot, after which another user takes the port before Korvel does. Returns that user's
        socket."""
        shutil.rmtree(self.data / "port-keepers")

        def take():
            with another_user(), contextlib.suppress(OSError):
                if listens:
                    return socket.create_server(("127.0.0.1", port))
                other = socket.socket()
                other.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
                other.bind(("127.0.0.1", port))
                return other
        return self.eventually(take)

    def refusal_of(self, call, *arguments, **named):
        """Makes a call that must fail, and returns the text that the user would read."""
        with self.assertRaises(Refused) as refusal:
            call(*arguments, **named)
        return str(refusal.exception)

    def eventually(self, look, instead=lambda: "this never came true"):
        """Waits until `look` returns something true, and returns that. If it never does, the test fails with the text
        that `instead` returns."""
        end = time.monotonic() + patience
        while not (found := look()):
            if time.monotonic() > end:
                self.fail(instead())
            time.sleep(0.02)
        return found

    def program(self, name, script):
        """Puts a shell script first in the application's PATH."""
        path = self.programs / name
        path.write_text("#!/bin/sh\n" + script)
        path.chmod(0o755)
        return path

    def write(self, path, text):
        """Writes a file below the home folder, with the folders it needs."""
        path = self.home / path
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_text(text)
        return path
