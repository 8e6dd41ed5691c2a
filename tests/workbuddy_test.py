import http.client
import json
import os
import socket
import unittest
import urllib.parse

from korvel import Refused, patience
from service import ServiceTest

FOREIGN = {"id": "mine", "name": "Mine", "url": "https://models.example/v1", "apiKey": "sk-mine", "big": 9007199254740993}


class WorkBuddy(ServiceTest):
    """Plays WorkBuddy: reads the files that Korvel writes for it, and sends the requests that Korvel passes on."""

    def setUp(self):
        super().setUp()
        self.environment["WORKBUDDY_CONFIG_DIR"] = str(self.home / ".workbuddy")
        self.models = self.write(".workbuddy/models.json", json.dumps(
            {"models": [FOREIGN], "availableModels": ["mine"], "theme": {"z": 1, "a": 2}}, indent=2))
        self.sign_in()

    def sign_in(self, owner="u1"):
        state = self.korvel.call("network_route_snapshot")
        if not state["origin"]:
            routes = [{"id": "one", "name": "One", "baseUrl": self.service.address + "/v1", "primary": True}]
            catalog = {"schemaVersion": 1, "version": "dev", "routes": routes}
            self.korvel.call("configure_network_route", origin=self.service.address, expectedRevision=state["revision"],
                             preferences={"catalog": catalog, "custom": [], "manualId": None})
        self.korvel.call("workbuddy_session", ownerUserId=owner, sessionToken="session-" + owner)

    def call(self, command, owner="u1", **arguments):
        return self.korvel.call("workbuddy_" + command, ownerUserId=owner, **arguments)

    def refused(self, command, **arguments):
        return self.refusal_of(self.call, command, **arguments)

    def apply(self, *models, **arguments):
        status = self.call("status")
        return self.call("apply", configDirectory=status["directory"], expectedRevision=status["revision"],
                         models=[{"providerId": provider, "model": model} for provider, model in models], **arguments)

    def remove(self):
        status = self.call("status")
        return self.call("remove", configDirectory=status["directory"], expectedRevision=status["revision"])

    def relay(self, name="Work"):
        config = {"name": name, "baseUrl": self.service.address + "/v1", "apiKey": "sk-relay-0123456789"}
        return self.korvel.call("save_custom_relay_config", ownerUserId="u1", config=config)["id"]

    def entries(self):
        return {entry["id"]: entry for entry in json.loads(self.models.read_text())["models"]}

    def ask(self, name, headers={}, body=None, **members):
        """Sends a request to the model of that name, as WorkBuddy does. Returns status, headers and body."""
        entry = self.entries()[name]
        url = urllib.parse.urlsplit(entry["url"])
        connection = http.client.HTTPConnection(url.hostname, url.port, timeout=patience)
        self.addCleanup(connection.close)
        headers = {"authorization": "Bearer " + entry["apiKey"], "content-type": "application/json"} | headers
        if body is None:
            body = json.dumps({"model": "custom-local:" + name, "messages": [{"role": "user", "content": "hello"}]} | members)
        connection.request("POST", url.path, body, headers)
        answer = connection.getresponse()
        return answer.status, dict(answer.getheaders()), answer.read().decode()

    def test_models_are_added_answer_and_are_removed_completely(self):
        relay = self.relay()
        before = json.loads(self.models.read_text())
        status = self.apply(("korvel", "gpt-5.5"), (relay, "gpt-5.5"))
        self.assertEqual((status["appliedCount"], status["running"], status["pending"]), (2, True, False))
        self.assertEqual(list(self.entries()), ["mine", "gpt-5.5", "Work · gpt-5.5"])
        document = json.loads(self.models.read_text())
        self.assertEqual(document["models"][0], FOREIGN)
        self.assertEqual(document["availableModels"], ["mine", "gpt-5.5", "Work · gpt-5.5"])
        self.assertEqual(self.models.stat().st_mode & 0o777, 0o600)

        self.service.clear_requests()
        code, headers, body = self.ask("gpt-5.5", stream=True)
        self.assertEqual((code, headers["cache-control"], headers["x-request-id"]), (200, "no-store", "req-1"))
        self.assertTrue(body.endswith("data: [DONE]\n\n"), body)
        code, _, body = self.ask("Work · gpt-5.5")
        self.assertEqual(json.loads(body)["choices"][0]["message"]["content"], "You said: hello")
        gateway, own = self.service.requests("/v1/chat/completions")
        self.assertTrue(gateway.headers["authorization"].startswith("Bearer qozwb-"))
        self.assertEqual(gateway.headers["x-korvel-client"], "workbuddy")
        self.assertEqual(own.headers["authorization"], "Bearer sk-relay-0123456789")
        self.assertNotIn("x-korvel-client", own.headers)
        self.assertEqual(json.loads(own.body)["model"], "gpt-5.5")
        self.assertEqual(self.call("models", providerId="korvel"), ["gpt-5.5", "gpt-5.5-mini"])
        probe = self.call("probe", model={"providerId": "korvel", "model": "gpt-5.5"})
        self.assertEqual((probe["ok"], probe["toolCall"]), (True, True), probe)

        self.assertEqual(self.remove(), {"retainedCount": 0})
        self.assertEqual(json.loads(self.models.read_text()), before)
        self.assertFalse((self.home / ".workbuddy/.korvel-workbuddy.json").exists())

    def test_unauthorized_requests_are_refused(self):
        self.apply(("korvel", "gpt-5.5"))
        self.service.clear_requests()
        cases = [
            ({"origin": "https://evil.example"}, None, 403, "browser_not_allowed"),
            ({"authorization": "Bearer guessed"}, None, 401, "invalid_token"),
            ({}, "[]", 400, "invalid_body"),
            ({}, '{"model": 5}', 404, "unknown_model"),
        ]
        for headers, body, status, code in cases:
            answer = self.ask("gpt-5.5", headers, body)
            self.assertEqual((answer[0], json.loads(answer[2])["error"]["code"]), (status, code))
        self.call("session", owner=None)
        self.assertEqual(self.ask("gpt-5.5")[0], 401)
        self.assertEqual(self.service.requests("/v1/chat/completions"), [])

    def test_the_last_sign_in_or_sign_out_counts(self):
        self.apply(("korvel", "gpt-5.5"))
        for _ in range(20):
            for owner in ("u1", None):
                latest = self.korvel.start("workbuddy_session", ownerUserId=owner, sessionToken=owner)
            latest.result()
            self.assertEqual(self.ask("gpt-5.5")[0], 401)

    def test_a_request_that_began_under_the_previous_user_is_refused(self):
        models = ("korvel", "gpt-5.5"), (self.relay(), "gpt-5.5")
        self.apply(*models)
        for name, next_owner in (("gpt-5.5", None), ("gpt-5.5", "u2"), ("Work · gpt-5.5", "u2")):
            with self.subTest(name, next_owner=next_owner):
                self.sign_in()
                self.assertEqual(self.ask(name)[0], 200)
                self.service.clear_requests()
                entry = self.entries()[name]
                url = urllib.parse.urlsplit(entry["url"])
                body = json.dumps({"model": "custom-local:" + name, "messages": []}).encode()
                with socket.create_connection((url.hostname, url.port), 20) as client, client.makefile("rb") as answer:
                    client.sendall(f"POST {url.path} HTTP/1.1\r\nhost: x\r\nauthorization: Bearer {entry['apiKey']}\r\n"
                                   f"expect: 100-continue\r\ncontent-length: {len(body)}\r\n\r\n".encode())
                    self.assertIn(b"100 Continue", answer.readline())
                    self.korvel.call("workbuddy_session", ownerUserId=next_owner, sessionToken=next_owner)
                    client.sendall(body)
                    answer.readline()
                    self.assertIn(b" 401 ", answer.readline())
                self.assertEqual(self.service.requests("/v1/chat/completions"), [])

    def test_a_credential_that_arrives_late_is_not_kept_for_the_next_user(self):
        self.service.fail("/api/relay/workbuddy", held=True)
        late = self.korvel.start("workbuddy_models", ownerUserId="u1", providerId="korvel")
        self.eventually(lambda: self.service.requests("/api/relay/workbuddy"))
        self.sign_in("u2")
        self.service.clear_faults()
        with self.assertRaisesRegex(Refused, "登录账号已变化"):
            late.result()
        self.call("models", "u2", providerId="korvel")
        self.assertEqual([request.headers["authorization"] for request in self.service.requests("/api/relay/workbuddy")],
                         ["Bearer session-u1", "Bearer session-u2"])

    def test_errors_and_broken_responses_are_passed_on(self):
        relay = self.relay()
        self.apply(("korvel", "gpt-5.5"), (relay, "gpt-5.5"))
        busy = {"status": 429, "body": '{"error": {"code": "quota", "message": "full"}}', "headers": {"retry-after": "7"}}
        for name, code, message, wait in (("gpt-5.5", "quota", "full", "7"),
                                          ("Work · gpt-5.5", "upstream_rejected", "供应商当前额度不足或请求过于频繁，请稍后重试。", None)):
            self.service.fail("/v1/chat/completions", times=1, **busy)
            status, headers, body = self.ask(name)
            self.assertEqual((status, headers.get("retry-after"), json.loads(body)), (429, wait, {"error": {"code": code, "message": message}}))
        self.service.fail("/v1/chat/completions", times=1, cut=True)
        with self.assertRaises(http.client.IncompleteRead):
            self.ask("gpt-5.5", stream=True)

    def test_what_the_user_changed_is_kept(self):
        self.apply(("korvel", "gpt-5.5"), ("korvel", "gpt-5.5-mini"))
        document = json.loads(self.models.read_text())
        document["models"][1]["supportsImages"] = True
        seen = self.call("status")["revision"]
        self.models.write_text(json.dumps(document))

        status = self.call("status")
        self.assertEqual((status["appliedCount"], status["conflictCount"]), (1, 1))
        changed = "WorkBuddy 配置已发生变化，请重新检测后核对。"
        folder = status["directory"]
        self.assertEqual(self.refused("remove", configDirectory=folder, expectedRevision=seen), changed)
        model = {"providerId": "korvel", "model": "gpt-5.5"}
        self.assertEqual(self.refused("apply", configDirectory=folder, expectedRevision=status["revision"], models=[model]), changed)
        self.assertEqual(self.remove(), {"retainedCount": 1})
        self.assertEqual(list(self.entries()), ["mine", "gpt-5.5"])

    def test_the_endpoint_keeps_its_port_and_serves_again_after_a_restart(self):
        self.apply(("korvel", "gpt-5.5"))
        self.stop_korvel()
        self.sign_in()
        self.assertEqual(self.ask("gpt-5.5")[0], 200)
        self.stop_korvel()
        port = urllib.parse.urlsplit(self.entries()["gpt-5.5"]["url"]).port
        with socket.create_server(("127.0.0.1", port), reuse_port=True), self.assertRaises(Refused) as refusal:
            self.sign_in()
        self.assertEqual(str(refusal.exception), "WorkBuddy 接入端口无法使用，请退出占用该端口的程序后重试。")
        self.sign_in()
        self.assertEqual(self.ask("gpt-5.5")[0], 200)

    @unittest.skipUnless(os.geteuid() == 0, "only root can be somebody else")
    def test_a_new_port_is_used_if_another_user_has_taken_the_old_one(self):
        self.apply(("korvel", "gpt-5.5"))
        old = self.entries()["gpt-5.5"]
        self.stop_korvel()
        file = self.data / "workbuddy.json"
        settings = json.loads(file.read_text())
        settings["accounts"]["u2"] = {"directory": "/u2", "token": "heard"}
        file.write_text(json.dumps(settings))
        with self.taken_after_reboot(urllib.parse.urlsplit(old["url"]).port):
            with self.assertRaisesRegex(Refused, "另一个用户"):
                self.sign_in()
            self.apply(("korvel", "gpt-5.5"))
            self.assertEqual(self.ask("gpt-5.5")[0], 200)
        new = self.entries()["gpt-5.5"]
        self.assertFalse({old["url"], old["apiKey"]} & {new["url"], new["apiKey"]})
        self.assertNotIn("heard", file.read_text())

    def test_a_symbolic_link_in_place_of_the_list_is_never_followed(self):
        target = self.write("elsewhere.json", self.models.read_text())
        os.remove(self.models)
        self.models.symlink_to(target)
        self.assertEqual(self.refused("status"), "配置文件不是普通文件，请核对目录后重试。")


if __name__ == "__main__":
    unittest.main()
