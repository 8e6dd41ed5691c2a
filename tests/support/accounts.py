"""Tests with ChatGPT accounts, which the stand-in for OpenAI's service provides.

    class Mine(AccountsTest):
        def test_what_it_proves(self):
            service = self.sign_in()
            self.call("provider_oauth_status", serviceId=service, refreshToken=False)
"""

import json
import time
import urllib.request

from service import ServiceTest


class AccountsTest(ServiceTest):
    def setUp(self):
        super().setUp()
        self.file = self.data / "provider-oauth.json"
        self.control(interval=1)

    def control(self, **what):
        self.open("/control/openai", json.dumps(what).encode())

    def open(self, path, body=None):
        with urllib.request.build_opener(urllib.request.ProxyHandler({})).open(self.service.address + path, body) as answer:
            return answer.read().decode()

    def call(self, command, **arguments):
        return self.korvel.call(command, ownerUserId="me", **arguments)

    def refused(self, command, **arguments):
        return self.refusal_of(self.call, command, **arguments)

    def start(self, name="My ChatGPT", service=None, **decision):
        """Starts a sign-in and answers it as the user. Returns the id of the sign-in."""
        login = self.call("start_provider_oauth", provider="chatgpt", name=name, serviceId=service)
        self.assertEqual(login["verificationUri"], self.service.address + "/codex/device")
        query = "".join(f"&{key}={value}" for key, value in decision.items())
        self.open(f"/codex/device?user_code={login['userCode']}{query}")
        time.sleep(max(0, 1.01 - time.time() % 1))  # The interval between two polls counts in whole seconds.
        return login["loginId"]

    def sign_in(self, *where, **decision):
        """Signs in to an account. Returns the id of its service."""
        answer = self.call("poll_provider_oauth", loginId=self.start(*where, **decision))
        self.assertEqual((answer["status"], answer["interval"]), ("complete", 0))
        return answer["saved"]["id"]

    def accounts(self):
        return json.loads(self.file.read_text())["accounts"]
