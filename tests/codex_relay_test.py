import os
import random
import time
import tomllib
import unittest

from codex import AppServer, run_codex
from korvel import Korvel, Refused
from service import ServiceTest

CROWDED = """\
# Years of settings
profile = "work"
approval_policy = 'on-request'   # ask first
model_catalog_json = "/home/me/models.json"
notify = [
  "true", # does nothing
]

[ profiles . work ]
model = "o3"

[model_providers.mine]
name = "Mine"
base_url = "ADDRESS/v1"
wire_api = "chat"
env_key = "MY_KEY"

[mcp_servers.docs]
command = "false"
enabled = false

[projects."/home/me/work"]
trust_level = "trusted"
"""


class CodexRelay(ServiceTest):
    def setUp(self):
        super().setUp()
        self.config = self.codex_home / "config.toml"
        self.relay = {"baseUrl": self.service.address + "/v1", "apiKey": "local-token", "model": "gpt-5.5",
                      "providerId": "relay", "providerName": "Korvel"}

    def ask_codex(self, *options):
        return run_codex(self.environment, "exec", "--skip-git-repo-check", *options, "hello")

    def test_codex_uses_the_service_until_it_is_cleared(self):
        for text in ("", CROWDED.replace("ADDRESS", self.service.address)):
            with self.subTest(text=text):
                self.write(self.config, text)
                self.service.clear_requests()

                status = self.korvel.call("apply_relay_config", config=self.relay)
                self.assertEqual((status["configOwner"], status["linkDrift"]), ("desktop", []))
                answer = self.ask_codex()
                self.assertIn("You said: hello", answer.stdout, answer.stderr)
                request = self.service.requests("/v1/responses")[0]
                self.assertEqual(request.headers["authorization"], "Bearer local-token")
                self.assertEqual(request.headers["x-korvel-client"], "desktop")

                self.assertIsNone(self.korvel.call("clear_relay_config"))
                self.assertIsNone(self.korvel.call("read_relay_status")["activeProvider"])
                self.assertIn("Not logged in", self.ask_codex().stderr)

        with AppServer(self.environment) as codex:
            self.assertIsNone(codex.ask("account/read")["account"])  # So Codex's window offers to sign in.

        self.environment["MY_KEY"] = "mine"
        answer = self.ask_codex("-c", "model_provider=mine")
        self.assertIn("You said: hello", answer.stdout, answer.stderr)
        self.assertEqual(self.service.requests("/v1/responses")[-1].headers["authorization"], "Bearer mine")

    def test_codex_keeps_the_sign_in_that_it_requires(self):
        tokens = '{"id_token": "e30.e30.e30", "access_token": "a", "refresh_token": "r"}'
        sign_in = f'{{"auth_mode":"chatgpt", "tokens":{tokens}}}'
        auth = self.write(self.codex_home / "auth.json", sign_in)
        self.write(self.config, 'forced_login_method = "chatgpt"\n')
        self.korvel.call("apply_relay_config", config=self.relay)
        answer = self.ask_codex()
        self.assertIn("You said: hello", answer.stdout, answer.stderr)
        self.assertEqual(self.service.requests("/v1/responses")[0].headers["authorization"], "Bearer local-token")
        self.assertEqual(auth.read_text(), sign_in)

    def test_codex_starts_after_its_list_of_models_was_removed(self):
        self.korvel.call("apply_relay_config", config=self.relay)
        models = self.write(self.codex_home / ".korvel-model-catalog.json", "{}")
        text = self.config.read_text().replace('model_provider = "custom"', 'model_provider = "openai"')
        self.config.write_text(f'model_catalog_json = "{models}"\n' + text)
        self.korvel.call("clear_relay_config")
        self.assertFalse(models.exists())
        self.assertIn("Not logged in", self.ask_codex().stderr)

    def test_a_killed_program_leaves_a_complete_file(self):
        self.write(self.config, CROWDED)
        lock = self.codex_home / ".korvel.lock"
        for _ in range(12):
            korvel = Korvel(self.environment)
            for _ in range(20):
                korvel.start("apply_relay_config", config=self.relay)
                korvel.start("clear_relay_config", providerId="custom")
            time.sleep(random.uniform(0.02, 0.12))
            korvel.process.kill()
            korvel.quit()

            left = tomllib.loads(self.config.read_text())
            self.assertEqual(left["approval_policy"], "on-request")
            if lock.exists():
                os.utime(lock, (0, 0))
        self.korvel.call("apply_relay_config", config=self.relay)
        # After its start, Korvel checks Codex's config.toml in the background. It may still hold the file's lock.
        self.eventually(lambda: not lock.exists())

    def test_a_file_that_is_not_valid_toml_is_not_changed(self):
        self.write(self.config, 'key = "sk-secret')
        with self.assertRaisesRegex(Refused, "^解析现有 config.toml 失败: 第 1 行第 7 个字符：[^-]*$"):
            self.korvel.call("apply_relay_config", config=self.relay)
        self.assertEqual(self.config.read_text(), 'key = "sk-secret')
        self.assertFalse(self.korvel.call("read_relay_status")["configReadable"])


if __name__ == "__main__":
    unittest.main()
