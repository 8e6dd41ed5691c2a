import base64
import json
import os
import re
import socket
import sys
import unittest
import urllib.request

from codex import AppServer, run_codex
from service import ServiceTest

PICTURE = base64.b64decode("iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4//8/AAX+Av4N70a4AAAAAElFTkSuQmCC")


class CodexProxy(ServiceTest):
    """The real Codex works through the proxy as if it were connected to the service directly."""

    def setUp(self):
        super().setUp()
        self.upstream = {"baseUrl": self.service.address + "/v1", "apiKey": "own-key"}
        self.start_proxy()

    def start_proxy(self, **options):
        return self.connect_codex_to_proxy(upstream=self.upstream, **options)

    def ask(self, *arguments):
        answer = run_codex(self.environment, "exec", "--skip-git-repo-check", *arguments)
        self.assertEqual(answer.returncode, 0, answer.stderr)
        return answer.stdout

    def failure(self, *arguments):
        answer = run_codex(self.environment, "exec", "--skip-git-repo-check",
                           "-c", "model_providers.custom.request_max_retries=0",
                           "-c", "model_providers.custom.stream_max_retries=0", *arguments)
        self.assertEqual(answer.returncode, 1, answer.stdout)
        return answer.stderr

    def keys(self):
        """Returns the API keys of all requests that the service has received since the last call."""
        keys = [request.headers["authorization"] for request in self.service.requests("/v1/responses")]
        self.service.clear_requests()
        return keys

    def test_turns_with_text_tools_pictures_and_compaction(self):
        self.assertIn("You said: hello", self.ask("hello"))
        self.assertIn("tool says hi", self.ask("run: echo tool says hi"))
        (self.home / "picture.png").write_bytes(PICTURE)
        self.assertIn("You said: look", self.ask("-i", "picture.png", "--", "look"))
        # Korvel has uploaded the picture, and the request to the model contains only the picture's address.
        address = re.search(r'"image_url":"([^"]*)"', self.service.requests("/v1/responses")[-1].body)[1]
        with urllib.request.build_opener(urllib.request.ProxyHandler({})).open(address) as stored:
            self.assertEqual(stored.read(), PICTURE)

        self.ask("items: " + json.dumps([{
            "type": "function_call", "namespace": "image_gen", "name": "imagegen", "call_id": "c1",
            "arguments": json.dumps({"prompt": "a cat"})}]))
        self.assertEqual(json.loads(self.service.requests("/v1/images/generations")[0].body)["prompt"], "a cat")

        self.ask("run: seq 1 4000")
        self.assertIn("You said: on", self.ask("resume", "--last", "-c", "model_auto_compact_token_limit=11000", "on"))
        kinds = [item["type"] for item in json.loads(self.service.requests("/v1/responses")[-1].body)["input"]]
        self.assertIn("compaction", kinds)
        self.assertEqual(set(self.keys()), {"Bearer own-key"})

        events = self.korvel.call("codex_proxy_recent_events")
        ids = {kind: sorted(event["id"] for event in events if event["kind"] == kind) for kind in ("start", "end")}
        self.assertEqual(ids["start"], ids["end"])
        self.assertEqual({event["failure"] for event in events}, {None})

    def test_an_open_codex_continues_after_a_restart_and_no_other_user_can_take_its_port(self):
        proxy = self.korvel.call("codex_proxy_status")
        with AppServer(self.environment) as codex:
            thread = codex.talk(self.home, "hello")
            self.korvel.call("stop_codex_proxy_cmd")
            self.check_nobody_can_take(proxy["port"])
            self.korvel.call("clear_relay_config", providerId="custom")
            self.korvel.process.kill()
            self.stop_korvel()
            self.check_nobody_can_take(proxy["port"])
            self.korvel.call("codex_proxy_status")
            self.check_nobody_can_take(proxy["port"])
            again = self.start_proxy(preferredPort=proxy["port"])
            self.assertEqual((again["port"], again["localToken"]), (proxy["port"], proxy["localToken"]))
            codex.say(thread, "hello again")

    @unittest.skipUnless(os.geteuid() == 0, "only root can be somebody else")
    def test_the_user_learns_that_another_user_took_codexs_port_after_a_reboot(self):
        for listens, leaves in ((True, False), (False, False), (True, True)):
            with self.subTest(listens=listens, leaves=leaves):
                old = self.korvel.call("codex_proxy_status")
                self.stop_korvel()
                with self.taken_after_reboot(old["port"], listens):
                    # Codex sends nothing more to the other user, even if the service can't start without a network.
                    status = self.korvel.call("read_relay_status")
                    self.assertEqual((status["activeProvider"], status["hasApiKey"]), (None, False))
                    if leaves:
                        self.stop_korvel()
                    else:
                        new = self.start_proxy(preferredPort=old["port"])
                if leaves:
                    new = self.start_proxy(preferredPort=old["port"])
                self.assertTrue(self.korvel.call("codex_port_was_taken"))
                # The other user may have received the old token. So Korvel changes it, and also the port if he has it.
                self.assertNotEqual(old["localToken"], new["localToken"])
                self.assertEqual(old["port"] == new["port"], leaves)
                self.assertFalse(self.korvel.call("codex_port_was_taken"))

    @unittest.skipUnless(os.geteuid() == 0, "only root can be somebody else")
    def test_the_first_start_reports_no_problem_if_another_users_korvel_has_the_usual_port(self):
        # Use a separate network, so that other tests don't meet the other user's server at the usual port.
        self.stop_korvel()
        begin = """if True:
            import os, socket, sys
            os.system("ip link set lo up")
            os.seteuid(65534)
            os.set_inheritable(socket.create_server(("127.0.0.1", 43127)).detach(), True)
            os.seteuid(0)
            os.execv(sys.argv[1], sys.argv[1:])"""
        self.launch_prefix = ("unshare", "-n", sys.executable, "-c", begin)
        self.assertNotEqual(self.korvel.call("start_codex_proxy")["port"], 43127)
        self.assertFalse(self.korvel.call("codex_port_was_taken"))

    def test_requests_reach_other_services_by_catalog_route_and_override(self):
        self.korvel.call("set_codex_catalog_routes", routes=[
            {"relayKey": "k", "upstream": {**self.upstream, "apiKey": "k-key"}}])
        self.assertIn("You said: hello", self.ask("-m", "k--gpt-5.5", "hello"))
        self.assertEqual(json.loads(self.service.requests("/v1/responses")[0].body)["model"], "gpt-5.5")
        self.assertEqual(self.keys(), ["Bearer k-key"])
        self.korvel.call("set_codex_proxy_upstream_override", config={**self.upstream, "apiKey": "other-key"})
        self.assertIn("You said: hello", self.ask("hello"))
        self.assertEqual(self.keys(), ["Bearer other-key"])

    def test_a_conversation_continues_when_the_service_changes(self):
        go_on, summed_up = ("resume", "--last"), ("-c", "model_auto_compact_token_limit=11000")
        self.ask("run: seq 1 4000")
        self.ask(*go_on, *summed_up, "on")
        self.keys()

        # Switch to another model service. It can't decrypt the reasoning and the summary that the first service has
        # written. So Korvel repeats the request without the reasoning, and then also without the summary. The fourth
        # request has the command's output.
        self.korvel.call("set_codex_proxy_upstream_override", config={**self.upstream, "apiKey": "other-key"})
        self.ask(*go_on, "run: seq 1 4000")
        self.assertEqual(self.keys(), ["Bearer other-key"] * 4)
        # Codex doesn't notice that another model service answers now, and asks that service to summarize the
        # conversation.
        self.ask(*go_on, *summed_up, "on")
        summary, turn = [request.body for request in self.service.requests("/v1/responses")]
        self.assertIn("last answers from that time:\\n\\nDone: ", summary)
        self.assertIn("thoughts", summary)
        self.assertIn("using these facts.\\nYou said: Create a concise context checkpoint", turn)

        self.korvel.call("set_codex_proxy_upstream_override", config=None)
        self.ask(*go_on, "back again")
        self.assertIn("using these facts.", self.service.requests("/v1/responses")[-1].body)

    def test_deepseek_summarizes_long_conversations(self):
        self.environment |= {"KORVEL_ROUTE_STATE_DEV": "1", "KORVEL_DEV_SERVICE": self.service.address}
        self.stop_korvel()
        self.start_proxy()
        self.korvel.call("set_codex_catalog_routes", routes=[{"relayKey": "d", "upstream": self.upstream}])
        deepseek = ("-m", "d--deepseek-v4-pro")
        self.ask(*deepseek, "run: seq 1 4000")
        self.assertIn("You said: on", self.ask("resume", "--last", *deepseek,
                                               "-c", "model_auto_compact_token_limit=11000", "on"))
        summary, turn = [request.body for request in self.service.requests("/v1/responses")][-2:]
        self.assertIn("Create a concise context checkpoint", summary)
        self.assertIn("using these facts.\\nYou said: Create a concise context checkpoint", turn)
        self.assertIn("此会话包含 DeepSeek 压缩记录。", self.failure("resume", "--last", "on"))

    def test_codex_learns_why_a_request_failed(self):
        for words, expected in (("status: 401 expired", "401 Unauthorized"), ("status: 429 slower", "slower"),
                                ("status: 500 broken", "high demand"),
                                ("cut", "stream disconnected before completion")):
            with self.subTest(words):
                self.assertIn(expected, self.failure(words))

    def check_sums(self):
        """Checks that the sums match the lines in the log."""
        logged = self.logged()
        sums = [line for day in self.korvel.call("read_proxy_usage_rollups") for line in day["lines"]]
        for key, part in (("requests", lambda line: 1),
                          ("failures", lambda line: line["error"] is not None or line["status"] >= 400),
                          ("inputTokens", lambda line: line["inputTokens"]),
                          ("cachedTokens", lambda line: line["cachedTokens"]),
                          ("outputTokens", lambda line: line["tokensOut"])):
            total = sum(part(line) or 0 for line in logged)
            self.assertGreater(total, 0, key)
            self.assertEqual(sum(line[key] for line in sums), total, key)

    def logged(self):
        return [json.loads(line) for log in self.logs.glob("proxy-*.jsonl") for line in log.read_text().splitlines()]

    def test_each_request_is_logged_and_counted_once(self):
        self.ask("hello")
        self.ask("run: echo hi")
        self.failure("status: 429 slower")
        self.eventually(lambda: len(self.logged()) == len(self.service.requests("/v1/responses")))
        self.check_sums()
        self.korvel.process.kill()
        self.stop_korvel()
        self.start_proxy()
        self.ask("hello again")
        # When Korvel ends, it still writes the log lines that it has only in memory.
        self.stop_korvel()
        self.assertEqual(len(self.logged()), len(self.service.requests("/v1/responses")))
        self.check_sums()


if __name__ == "__main__":
    unittest.main()
