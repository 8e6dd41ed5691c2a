import unittest

from accounts import AccountsTest
from codex import run_codex


class CodexAccount(AccountsTest):
    def test_codex_uses_an_account_through_the_proxy(self):
        service = self.call("read_custom_relay_secret", id=self.sign_in())
        proxy = self.korvel.call("start_codex_proxy", options={"preferredPort": 0})
        upstream = {"baseUrl": service["baseUrl"], "apiKey": service["apiKey"]}
        self.korvel.call("set_codex_proxy_upstream_override", config=upstream)
        self.korvel.call("apply_relay_config", config={
            "baseUrl": f"http://127.0.0.1:{proxy['port']}/v1", "apiKey": proxy["localToken"], "model": "gpt-5.5",
            "providerId": "relay", "providerName": "OpenAI"})
        for words, answer in (("hello", "You said: hello"), ("run: echo 4$((1+1))", "42")):
            codex = run_codex(self.environment, "exec", "--skip-git-repo-check", words)
            self.assertIn(answer, codex.stdout, codex.stderr)
        request = self.service.requests("/backend-api/codex/responses")[0]
        self.assertEqual(request.headers["chatgpt-account-id"], "home")
        self.assertNotIn(service["apiKey"], str(request.headers))


if __name__ == "__main__":
    unittest.main()
