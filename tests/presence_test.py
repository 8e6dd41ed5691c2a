"""The heartbeat that tells the account service where this computer is, and tells the user whether the service
answers."""

import json
import time
import unittest

from korvel import Refused
from service import ServiceTest

path = "/api/account/devices/presence"


class Presence(ServiceTest):
    def find_route(self):
        catalog = {"schemaVersion": 1, "version": "1", "routes": [
            {"id": "primary", "name": "primary", "baseUrl": self.service.address + "/v1", "primary": True}]}
        self.korvel.call("configure_network_route", origin=self.service.address, expectedRevision=0,
                         preferences={"catalog": catalog, "custom": [], "manualId": None})

    def start(self, **payload):
        self.payload = {"remoteControlEnabled": True, "zelvoRunning": False} | payload
        self.korvel.call("presence_heartbeat_start", token="session-138", payload=self.payload)

    def heartbeat(self):
        return self.korvel.wait_for("presence-heartbeat")

    def test_the_service_learns_at_once_where_phones_reach_this_computer(self):
        self.find_route()
        addr = self.korvel.call("p2p_start")["addr"]
        self.start(zelvoRunning=True, capabilities={"models": 2})
        event = self.heartbeat()
        self.assertEqual((event["kind"], event["origin"], event["usedBackup"]), ("success", self.service.address, False))
        self.assertGreaterEqual(event["latencyMs"], 0)
        request, = self.service.requests(path)
        self.assertEqual(json.loads(request.body),
                         {"p2p": {"addr": addr, "capabilities": {"models": 2}}, "remoteControlEnabled": True})
        self.assertEqual((request.headers["authorization"], request.headers["user-agent"]),
                         ("Bearer session-138", "Korvel/0.41.50"))

        self.korvel.call("p2p_stop")
        self.korvel.call("presence_heartbeat_update", payload=self.payload, immediate=True)
        self.heartbeat()
        self.assertEqual(self.service.requests(path)[1].body, '{"remoteControlEnabled":true}')

        self.korvel.call("presence_heartbeat_stop")
        self.korvel.call("presence_heartbeat_update", payload=self.payload, immediate=True)
        time.sleep(0.3)
        self.assertEqual(len(self.service.requests(path)), 2)

    def test_every_outcome_is_reported(self):
        self.find_route()
        body = json.dumps({"error": {"code": "kicked"}})
        for fault, expected in (
                ({"status": 401, "body": body}, {"kind": "unauthorized", "code": "kicked"}),
                ({"status": 403, "body": "<html>"}, {"kind": "unauthorized", "code": None}),
                ({"status": 500}, {"kind": "success", "latencyMs": None})):
            with self.subTest(fault):
                self.service.fail(path, times=1, **fault)
                self.start()
                event = self.heartbeat()
                self.assertEqual(event | expected, event)

        self.service.stop()
        self.start()
        event = self.heartbeat()
        self.assertEqual((event["kind"], event["cause"], event["usedBackup"]), ("failure", "connect", False))

    def test_without_a_route_nothing_is_sent(self):
        with self.assertRaisesRegex(Refused, "线路尚未初始化"):
            self.start()


if __name__ == "__main__":
    unittest.main()
