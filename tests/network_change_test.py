"""What becomes of connections when the machine goes to another network."""

import subprocess
import time
import unittest

import local_network
from model_proxy_test import ModelProxyTest
from tls import TlsRelay

relay_address = "10.9.8.1"


def ip(*arguments):
    subprocess.run(["ip", *arguments], check=True)


def connect_from(address):
    ip("route", "replace", "local", relay_address, "dev", "lo", "table", "local", "src", address)


class NetworkChange(ModelProxyTest):
    def test_no_request_waits_on_a_connection_of_the_old_network(self):
        ip("address", "add", relay_address + "/32", "dev", "lo")
        connect_from(local_network.address)
        relay = TlsRelay(self, relay_address, pause=600)
        self.surroundings = relay.trusted()
        self.start(relay.origin)
        # Each worker of the proxy keeps connections of its own.
        self.assertEqual([self.ask() for _ in range(4)], [200] * 4)
        time.sleep(0.2)  # Only at rest a connection dies unnoticed.

        ip("address", "add", "10.9.8.6/32", "dev", "lo")
        connect_from("10.9.8.6")
        ip("address", "delete", local_network.address + "/32", "dev", "lo")
        self.assertEqual([self.ask(timeout=10) for _ in range(4)], [200] * 4)


if __name__ == "__main__":
    local_network.enter()
    unittest.main()
