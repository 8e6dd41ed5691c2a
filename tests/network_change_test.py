"""What happens to connections when the computer changes to another network."""

import subprocess
import time
import unittest

import local_network
from model_proxy_test import ModelProxyTest
from tls import TlsRelay


def ip(*arguments):
    subprocess.run(["ip", *arguments], check=True)


class NetworkChange(ModelProxyTest):
    def test_no_request_waits_for_a_connection_from_the_old_network(self):
        relay = TlsRelay(self, "0.0.0.0", pause=600)
        relay.resolve_to(local_network.address)
        self.launch_prefix = relay.launch_prefix()
        self.start(f"https://{relay.name}:{relay.server.server_port}")
        # Send several requests, because each worker of the proxy has connections of its own.
        self.assertEqual([self.ask() for _ in range(4)], [200] * 4)
        time.sleep(0.2)  # Let the connections become idle: Korvel notices the end of a busy one anyway.

        ip("address", "add", "10.9.8.6/32", "dev", "lo")
        ip("address", "delete", local_network.address + "/32", "dev", "lo")
        relay.resolve_to("10.9.8.6")
        self.assertEqual([self.ask(timeout=10) for _ in range(4)], [200] * 4)


if __name__ == "__main__":
    local_network.enter()
    unittest.main()
