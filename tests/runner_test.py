import os
import pathlib
import re
import signal
import socket
import subprocess
import unittest

from app_server import PageAppServer
from codex import program
from korvel import Refused
from service import ServiceTest


def token(letter):
    return "kvr_" + letter * 43


class Runner(ServiceTest):
    """The real Codex works for Korvel's page, and for no other program."""

    def setUp(self):
        super().setUp()
        # Install Codex as a script that starts it, as package managers do.
        self.program("codex", f'exec {program()} "$@"')
        # Nothing listens at these proxies. So if a request to this computer used one by mistake, it would fail.
        self.environment |= {"HTTPS_PROXY": "http://127.0.0.1:9", "http_proxy": "http://127.0.0.1:9"}
        self.connect_codex()

    def tearDown(self):
        self.stop_korvel()
        self.check_nothing_is_left()

    def check_nothing_is_left(self):
        self.eventually(lambda: not self.processes())

    def processes(self, word=""):
        """Returns the ids of all processes that Korvel has started and whose command contains the word."""
        found = []
        for process in pathlib.Path("/proc").glob("[0-9]*"):
            try:
                command = (process / "cmdline").read_text()
                if f"HOME={self.home}\0" in (process / "environ").read_text() and word in command:
                    found.append((int(process.name), command))
            except OSError:
                pass
        return [id for id, command in found if "korvel-commands" not in command]

    def start(self, runner, letter="a"):
        return self.korvel.call("zelvo_start_runner", runnerId=runner, codexPath=None, runScopeToken=token(letter))

    def connect(self, endpoint, **how):
        server = PageAppServer(**endpoint, **how)
        self.addCleanup(server.stop)
        return server

    def start_and_connect(self, start):
        """Calls `start` and connects until that works, as the page does: Codex may start slowly, or lose its port to
        another program."""
        server = self.eventually(lambda: (server := self.connect(start())).status == 101 and server)
        server.begin()
        return server

    def test_runners_work_at_the_same_time_each_with_its_own_token(self):
        endpoints = {}
        for letter in "ab":
            self.service.clear_requests()
            self.start_and_connect(lambda: self.start("runner-" + letter, letter)).talk(self.home, "hello")
            runs = {request.headers["x-korvel-zelvo-run"] for request in self.service.requests("/v1/responses")}
            self.assertEqual(runs, {token(letter)})
            endpoints[letter] = self.start("runner-" + letter, letter)
        self.assertEqual(self.start("runner-a", "c"), endpoints["a"])

        self.assertEqual(self.connect(endpoints["a"], origin=None).status, 403)
        self.assertEqual(self.connect(endpoints["a"], origin="https://example.com").status, 403)
        self.assertEqual(self.connect({**endpoints["a"], "token": endpoints["b"]["token"]}).status, 403)

        # Codex itself also refuses clients that go around Korvel and connect directly to its own port.
        for id in self.processes("app-server"):
            address = re.search(r"ws://127.0.0.1:(\d+)", pathlib.Path(f"/proc/{id}/cmdline").read_text())
            self.assertEqual(self.connect({"port": int(address[1]), "token": ""}, origin=None).status, 401)

        self.service.clear_requests()
        self.start_and_connect(lambda: self.korvel.call("start_codex_app_server", port=None, codexPath=None)).talk(self.home, "hello")
        self.assertNotIn("x-korvel-zelvo-run", self.service.requests("/v1/responses")[0].headers)

        # Codex writes its environment variables into this folder. They include a secret token, so only the user may
        # open the folder.
        self.assertEqual((self.codex_home / "shell_snapshots").stat().st_mode & 0o777, 0o700)

    def start_working(self):
        """Starts a runner that is in the middle of a command."""
        codex = self.start_and_connect(lambda: self.start("one"))
        codex.start_turn(codex.start_thread(self.home), "run: sleep 600")
        self.eventually(lambda: self.processes("sleep"))
        return self.start("one")

    def test_a_codex_without_access_control_is_not_started(self):
        self.program("codex", f'[ "$2" = --help ] && exec echo "--listen <URL>"; exec {program()} "$@"')
        for start in (lambda: self.start("one"), lambda: self.korvel.call("zelvo_check_runner", codexPath=None)):
            self.assertIn("Codex 版本过旧", self.refusal_of(start))
        self.check_nothing_is_left()

    def test_no_process_of_codex_outlives_its_runner(self):
        records = self.data / "codex-appserver.pgids"
        self.start_working()
        self.korvel.call("zelvo_stop_runner", runnerId="one")
        self.check_nothing_is_left()
        self.assertEqual(records.read_text(), "")

        # Kill Codex in the middle of a command. When Codex is started again, Korvel must also end the old command.
        dead = self.start_working()
        [id] = self.processes("app-server")
        os.kill(id, signal.SIGKILL)
        self.eventually(lambda: self.start("one") != dead)
        self.eventually(lambda: not self.processes("sleep"))

        # Kill Korvel. Its next start ends the Codex that was left behind.
        self.korvel.call("zelvo_stop_all_runners")
        self.start_working()
        [id] = self.processes("app-server")
        self.korvel.process.kill()
        # Korvel's list of Codex processes may have an id that belongs to another program now. That program must go on.
        other = subprocess.Popen(["tail", "-f", "/dev/null"], start_new_session=True)
        self.addCleanup(other.wait)
        self.addCleanup(other.kill)
        records.write_text(f"{records.read_text()}\n{other.pid}\n-1\nx\n")
        self.stop_korvel()
        self.korvel.call("plugin:app|version")
        self.eventually(lambda: id not in self.processes())
        self.eventually(lambda: not self.processes("sleep"))
        self.assertEqual(records.read_text(), "")
        self.assertIsNone(other.poll())

    def test_another_program_that_took_the_port_receives_nothing(self):
        with socket.create_server(("127.0.0.1", 0)) as stranger:
            port = stranger.getsockname()[1]
            window = self.korvel.call("start_codex_app_server", port=port, codexPath="/tmp/codex")
            self.assertEqual(self.connect(window).status, 0)
            stranger.settimeout(0)
            with self.assertRaises(BlockingIOError):
                stranger.accept()
        # Codex couldn't use the port of the other program, and has ended. Now that the port is free, Korvel starts
        # Codex again.
        self.start_and_connect(lambda: self.korvel.call("start_codex_app_server", port=port, codexPath=None))

    def test_invalid_ids_and_tokens_are_refused(self):
        for id, token_, text in (("", token("a"), "runnerId 非法"), ("a.b", token("a"), "runnerId 非法"),
                                 ("a" * 129, token("a"), "runnerId 非法"),
                                 ("a" * 128, token("a") + "a", "任务计费凭据不合法"),
                                 ("a", token("!"), "任务计费凭据不合法"), ("a", "x" * 47, "任务计费凭据不合法")):
            with self.subTest(id=id), self.assertRaisesRegex(Refused, text):
                self.korvel.call("zelvo_start_runner", runnerId=id, codexPath=None, runScopeToken=token_)


if __name__ == "__main__":
    unittest.main()
