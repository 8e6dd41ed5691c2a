import json
import unittest

from accounts import AccountsTest
from codex import run_codex


class CodexAccount(AccountsTest):
    def test_codex_uses_an_account_through_the_proxy(self):
        service = self.call("read_custom_relay_secret", id=self.sign_in())
        upstream = {"baseUrl": service["baseUrl"], "apiKey": service["apiKey"]}
        self.connect_codex_to_proxy()
        self.korvel.call("set_codex_proxy_upstream_override", config=upstream)
        picture = {"type": "function_call", "namespace": "image_gen", "name": "imagegen", "call_id": "c1",
                   "arguments": json.dumps({"prompt": "a cat"})}
        for arguments, answer in (
            (["hello"], "You said: hello"),
            (["items: " + json.dumps([picture])], "generated image"),
            (["run: seq 1 4000"], "4000"),
            (["resume", "--last", "-c", "model_auto_compact_token_limit=11000", "on"], "You said: on"),
        ):
            codex = run_codex(self.environment, "exec", "--skip-git-repo-check", *arguments)
            self.assertIn(answer, codex.stdout, codex.stderr)
        self.assertEqual(len(self.service.requests("/backend-api/codex/images/generations")), 1)
        requests = self.service.requests("/backend-api/codex/responses")
        self.assertIn('"type":"compaction"', requests[-1].body)
        request = requests[0]
        self.assertEqual(request.headers["chatgpt-account-id"], "home")
        self.assertNotIn(service["apiKey"], str(request.headers))


if __name__ == "__main__":
    unittest.main()
