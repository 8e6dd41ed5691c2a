import json
import unittest
import urllib.error
import urllib.request
from concurrent.futures import ThreadPoolExecutor

from korvel import KorvelTest, patience
from network_test import Relay, preferences
from tls import TlsRelay


class ModelProxyTest(KorvelTest):
    def start(self, upstream):
        self.proxy = self.korvel.call("start_codex_proxy", options={
            "upstream": {"baseUrl": upstream + "/v1", "apiKey": "key"}, "preferredPort": 0})

    def ask(self, timeout=None, **headers):
        """Sends a request for a model. Returns the status of the response."""
        request = urllib.request.Request(
            f"http://127.0.0.1:{self.proxy['port']}/v1/responses", b'{"model":"gpt-5.5"}',
            {"authorization": f"Bearer {self.proxy['localToken']}"} | headers)
        try:
            with urllib.request.build_opener(urllib.request.ProxyHandler({})).open(request, timeout=timeout) as answer:
                return answer.status
        except urllib.error.HTTPError as answer:
            with answer:
                return answer.code


class ModelProxy(ModelProxyTest):
    def test_the_page_learns_of_each_stage_and_of_the_gateways_notices(self):
        headers = {"x-korvel-gate": "model_entitlement_downgraded", "x-korvel-model-substitution": "big;small",
                   "x-korvel-timing": "gw=12; up=30", "x-request-id": "r1"}
        error = json.dumps({"error": {"code": "cyber_policy"}})
        self.start(Relay(self, lambda path: (403, headers, error)).origin)
        self.assertEqual([self.ask(), self.ask()], [403, 403])

        events = [self.korvel.wait_for("codex-proxy-event") for _ in range(8)]
        # Take only the events of the first request, because those of the second one may come in between.
        stages = [event for event in events if event["id"] == events[0]["id"]]
        self.assertEqual([(event["kind"], event["phase"]) for event in stages], [
            ("start", "preparing"), ("phase", "waiting_response"), ("phase", "receiving"), ("end", "receiving")])
        end = stages[3]
        self.assertEqual((end["gwMs"], end["upMs"], end["requestId"], end["status"]), (12, 30, "r1", 403))
        self.assertEqual([self.korvel.wait_for("codex-proxy-gate") for _ in range(2)], [
            {"code": "model_entitlement_downgraded", "request_id": "r1", "from_model": "big", "to_model": "small"},
            {"code": "cyber_policy", "request_id": "r1"}])

    def test_requests_succeed_although_the_server_closes_idle_connections(self):
        relay = TlsRelay(self)
        self.launch_prefix = relay.launch_prefix()
        self.start(relay.origin)
        for _ in range(5):
            self.assertEqual(self.ask(), 200)
            self.assertTrue(relay.closings.acquire(timeout=patience))

    def test_requests_to_a_known_service_wait_while_a_login_page_answers(self):
        relay = TlsRelay(self)
        self.launch_prefix = relay.launch_prefix()
        turn = {"x-codex-turn-metadata": "{}"}
        with relay.behind_login_page():
            self.start(relay.origin)
            self.assertEqual(self.ask(**turn), 502)
        self.assertEqual(self.ask(**turn), 200)
        self.eventually((self.data / "known-servers.json").exists)
        self.korvel.process.kill()
        self.stop_korvel()
        with ThreadPoolExecutor() as others:
            with relay.behind_login_page():
                self.start(relay.origin)
                answer = others.submit(self.ask, **turn)
                self.korvel.wait_for("codex-proxy-event", where=lambda event: event["phase"] == "waiting_network")
            self.assertEqual(answer.result(), 200)
        # If the certificate has expired, waiting doesn't help, so Korvel must report the failure at once.
        relay.expire_certificate()
        self.start(relay.origin)
        self.assertEqual(self.ask(**turn), 502)

    def test_three_failures_in_a_row_switch_to_another_route(self):
        self.environment["KORVEL_ROUTE_STATE_DEV"] = "1"
        dead, alive = Relay(self), Relay(self)
        dead.stop()
        self.korvel.call("configure_network_route", origin=dead.origin, expectedRevision=0,
                         preferences=preferences(dead.origin, alive.origin))
        self.start("http://127.0.0.1:1")
        self.assertEqual([self.ask() for _ in range(3)], [502, 502, 502])
        self.korvel.wait_for("desktop-network-route-changed", where=lambda state: state["origin"] == alive.origin)
        self.assertEqual(self.ask(), 200)


if __name__ == "__main__":
    unittest.main()
