"""Runs the real Codex tool, kept on loopback.

    answer = run_codex(self.environment, "exec", "--skip-git-repo-check", "say hello")
    self.assertEqual(answer.returncode, 0, answer.stderr)
"""

import functools
import pathlib
import subprocess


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
