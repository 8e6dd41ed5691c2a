"""Runs the real Codex tool, without access to the internet.

    answer = run_codex(self.environment, "exec", "--skip-git-repo-check", "say hello")
    self.assertEqual(answer.returncode, 0, answer.stderr)
"""

import functools
import json
import pathlib
import re
import subprocess
import threading
import time

from korvel import patience


@functools.cache
def program():
    dev = pathlib.Path(__file__).parents[2] / "dev"
    return subprocess.run([dev, "codex"], check=True, stdout=subprocess.PIPE, text=True).stdout.strip()


def run_codex(environment, *arguments):
    """Runs Codex to its end. `environment` must contain HOME and CODEX_HOME."""
    # Nothing listens at this proxy, which keeps Codex from connecting to OpenAI's servers.
    environment = {**environment, "HTTPS_PROXY": "http://127.0.0.1:9"}
    # Turn off Codex's sandbox, because it works only where user namespaces are allowed. The tests' commands are
    # harmless.
    arguments = ["-c", 'sandbox_mode="danger-full-access"', *arguments]
    return subprocess.run([program(), *arguments], env=environment, cwd=environment["HOME"],
                          stdin=subprocess.DEVNULL, capture_output=True, text=True, timeout=patience)


class AppServer:
    """Codex's app-server, controlled through standard input and output. Codex's apps list the threads that it writes.

        with AppServer(self.environment) as codex:
            thread = codex.talk(folder, "run: ls")
            codex.say(thread, "look", {"type": "localImage", "path": …})
    """

    def __init__(self, environment):
        # Keep Codex from the internet, as in `run_codex`.
        environment = {**environment, "HTTPS_PROXY": "http://127.0.0.1:9"}
        self.process = subprocess.Popen([program(), "app-server"], env=environment, cwd=environment["HOME"], text=True,
                                        stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL)
        self.begin()

    def begin(self):
        self.last_id = 0
        self.ask("initialize", clientInfo={"name": "test", "version": "1"}, capabilities={"experimentalApi": True})
        self._send({"method": "initialized"})

    def ask(self, method, /, **parameters):
        """Sends a request and returns its result."""
        self.last_id += 1
        self._send({"id": self.last_id, "method": method, "params": parameters})
        answer = self.wait_for(lambda message: message.get("id") == self.last_id and "method" not in message)
        assert "result" in answer, answer
        return answer["result"]

    def start_thread(self, folder, **options):
        """Starts a thread and returns its id. Codex stores the thread only when its first turn begins."""
        thread = self.ask("thread/start", cwd=str(folder), approvalPolicy="never", sandbox="danger-full-access",
                          **options)
        return thread["thread"]["id"]

    def talk(self, folder, *input):
        """Starts a thread with one turn and returns its id."""
        thread = self.start_thread(folder)
        self.say(thread, *input)
        return thread

    def start_turn(self, thread, *input):
        """Starts a turn with texts, and items such as pictures. Returns the turn's id."""
        input = [{"type": "text", "text": item} if isinstance(item, str) else item for item in input]
        return self.ask("turn/start", threadId=thread, input=input)["turn"]["id"]

    def say(self, thread, *input):
        """Starts a turn and waits until it has ended."""
        for _ in range(50):
            self.start_turn(thread, *input)
            turn = self.wait_for(lambda message: message.get("method") == "turn/completed")["params"]["turn"]
            # While Codex loads a changed configuration, it sometimes refuses a turn with such an error. Then try again.
            if not re.search("network (policy is unavailable|permission was revoked)", str(turn.get("error"))):
                break
            time.sleep(0.1)
        assert turn["status"] == "completed", turn

    def compact(self, thread):
        self.ask("thread/compact/start", threadId=thread)
        self.wait_for(lambda message: message.get("method") == "turn/completed")

    def remove_last_turn(self, thread):
        """Removes the last turn, as Codex does when the user edits a message."""
        turns = self.ask("thread/read", threadId=thread, includeTurns=True)["thread"]["turns"]
        self.ask("thread/revert", threadId=thread, beforeTurnId=turns[-1]["id"])

    def wait_for(self, wanted):
        too_late = threading.Timer(patience, self.process.kill)
        too_late.start()
        try:
            for line in self.process.stdout:
                if wanted(message := json.loads(line)):
                    return message
            raise AssertionError("Codex has ended or took too long")
        finally:
            too_late.cancel()

    def stop(self):
        self.process.stdin.close()
        self.process.wait(patience)
        self.process.stdout.close()

    def _send(self, message):
        self.process.stdin.write(json.dumps(message) + "\n")
        self.process.stdin.flush()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.stop()
