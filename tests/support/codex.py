"""Runs the real Codex tool, kept on loopback.

    answer = run_codex(self.environment, "exec", "--skip-git-repo-check", "say hello")
    self.assertEqual(answer.returncode, 0, answer.stderr)
"""

import functools
import json
import pathlib
import subprocess
import threading


@functools.cache
def program():
    dev = pathlib.Path(__file__).parents[2] / "dev"
    return subprocess.run([dev, "codex"], check=True, stdout=subprocess.PIPE, text=True).stdout.strip()


def run_codex(environment, *arguments, timeout=30):
    """`environment` names HOME and CODEX_HOME."""
    # A closed port keeps Codex from looking for its maker's servers.
    environment = {**environment, "HTTPS_PROXY": "http://127.0.0.1:9"}
    # Its sandbox works only where user namespaces are allowed; the tests' commands are harmless.
    arguments = ["-c", 'sandbox_mode="danger-full-access"', *arguments]
    return subprocess.run([program(), *arguments], env=environment, cwd=environment["HOME"],
                          stdin=subprocess.DEVNULL, capture_output=True, text=True, timeout=timeout)


class AppServer:
    """Codex's app-server, as its apps and Korvel's runners use it. It writes threads that apps list.

        with AppServer(self.environment) as codex:
            thread = codex.ask("thread/start", cwd=str(folder))["thread"]["id"]
            codex.say(thread, "run: ls")
    """

    def __init__(self, environment):
        environment = {**environment, "HTTPS_PROXY": "http://127.0.0.1:9"}
        self.process = subprocess.Popen(
            [program(), "-c", 'sandbox_mode="danger-full-access"', "app-server"], env=environment,
            cwd=environment["HOME"], stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        self.asked = 0
        self.ask("initialize", clientInfo={"name": "test", "version": "1"}, capabilities={"experimentalApi": True})
        self._send({"method": "initialized"})

    def ask(self, method, **params):
        """The result of a request."""
        self.asked += 1
        self._send({"id": self.asked, "method": method, "params": params})
        answer = self.wait_for(lambda line: line.get("id") == self.asked and "method" not in line)
        assert "result" in answer, answer
        return answer["result"]

    def say(self, thread, text, *more):
        """One turn, to its end. `more` are further inputs, pictures for example."""
        self.ask("turn/start", threadId=thread, input=[{"type": "text", "text": text}, *more])
        return self.wait_for(lambda line: line.get("method") == "turn/completed")["params"]["turn"]

    def wait_for(self, wanted, timeout=30):
        too_late = threading.Timer(timeout, self.process.kill)
        too_late.start()
        try:
            for line in self.process.stdout:
                if wanted(message := json.loads(line)):
                    return message
            raise AssertionError("Codex has ended or took too long")
        finally:
            too_late.cancel()

    def _send(self, message):
        self.process.stdin.write(json.dumps(message) + "\n")
        self.process.stdin.flush()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.process.stdin.close()
        self.process.wait(10)
        self.process.stdout.close()
