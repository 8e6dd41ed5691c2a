import json
import subprocess
import unittest

from codex import program, run_codex
from service import ServiceTest


class Rollout(ServiceTest):
    def test_the_pet_learns_what_codex_does(self):
        self.write(self.data / "settings.json", json.dumps({"desktopPet.enabled": False}))
        self.connect_codex()
        command = [program(), "exec", "--skip-git-repo-check", "-c", 'sandbox_mode="danger-full-access"',
                   "run: sleep 600"]
        running = subprocess.Popen(command, cwd=self.home, env=self.environment | {"HTTPS_PROXY": "http://127.0.0.1:9"},
                                   stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        self.addCleanup(running.wait)
        self.addCleanup(running.kill)
        self.eventually(lambda: list(self.codex_home.glob("sessions/*/*/*/rollout-*")))
        self.assertEqual(self.korvel.call("desktop_pet_active_tasks"), [])

        # The desktop pet shows what Codex is doing, even if the task began before the pet was switched on.
        self.korvel.call("plugin:store|set", file="settings.json", key="desktopPet.enabled", value=True)
        started = self.korvel.wait_for("korvel://codex-rollout")
        self.assertEqual(started["kind"], "task_started")
        self.assertEqual(self.korvel.call("desktop_pet_active_tasks"), [started])
        running.terminate()
        ended = self.korvel.wait_for("korvel://codex-rollout")
        self.assertEqual((ended["kind"], ended["threadHash"]), ("task_aborted", started["threadHash"]))
        self.assertEqual(self.korvel.call("desktop_pet_active_tasks"), [])

        for words, end in (("status: 400 no", "task_failed"), ("hello", "task_completed")):
            run_codex(self.environment, "exec", "--skip-git-repo-check", words)
            told = [self.korvel.wait_for("korvel://codex-rollout")["kind"] for _ in range(2)]
            self.assertEqual(told, ["task_started", end])


if __name__ == "__main__":
    unittest.main()
