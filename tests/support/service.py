"""Runs tests with the stand-in, which plays all outside services.

    class Models(ServiceTest):
        def test_what_it_proves(self):
            self.connect_codex()
            self.service.requests("/v1/responses")[0].headers["authorization"]
"""

import json
import pathlib
import subprocess
import urllib.request

from korvel import KorvelTest, runner


class Request:
    """A request that the stand-in has received. The names of its headers are in lower case."""

    def __init__(self, line):
        self.method, self.path, self.body = line["method"], line["path"], line["body"]
        self.headers = {name.lower(): value for name, value in line["headers"]}


class Service:
    def __init__(self):
        program = pathlib.Path(runner).with_name("korvel-service")
        self.process = subprocess.Popen([program], stdout=subprocess.PIPE, text=True)
        self.address = self.process.stdout.readline().strip()

    def requests(self, path=""):
        """Returns all requests so far whose path ends with `path`."""
        arrived = map(Request, json.loads(self._request("GET", "requests")))
        return [request for request in arrived if request.path.endswith(path)]

    def clear_requests(self):
        """Clears the list of requests."""
        self._request("DELETE", "requests")

    def fail(self, path, **how):
        """Makes requests to this path fail; service/stand_in.h lists the ways."""
        self.control("faults", path=path, **how)

    def clear_faults(self):
        """Ends all faults and sends the held responses."""
        self.control("faults", clear=True)

    def control(self, service, **what):
        """Changes how a service behaves. The comment at the top of its file in service/ lists the possible changes."""
        self._request("POST", service, json.dumps(what))

    def stop(self):
        self.process.terminate()
        self.process.wait()
        self.process.stdout.close()

    def _request(self, method, what, body=None):
        request = urllib.request.Request(f"{self.address}/control/{what}", body and body.encode(), method=method)
        with urllib.request.build_opener(urllib.request.ProxyHandler({})).open(request) as answer:
            return answer.read()


class ServiceTest(KorvelTest):
    """Runs the application with the stand-in in place of all outside services."""

    def setUp(self):
        super().setUp()
        self.service = Service()
        self.addCleanup(self.service.stop)
        self.environment |= {"KORVEL_ROUTE_STATE_DEV": "1", "KORVEL_DEV_SERVICE": self.service.address}

    def connect_codex(self, **relay):
        """Configures Codex for the stand-in's models. `relay` replaces some of the settings."""
        self.korvel.call("apply_relay_config", config={
            "baseUrl": self.service.address + "/v1", "apiKey": "token", "model": "gpt-5.5", "providerId": "relay",
            "providerName": "Korvel"} | relay)
        # Switch off Codex's memories, because they send requests in the background.
        config = self.codex_home / "config.toml"
        changed = self.write("config.new", config.read_text().replace("memories = true", "memories = false"))
        # Replace the whole file at once. Otherwise, Korvel might read an empty file and think that its service is off.
        changed.replace(config)

    def connect_codex_to_proxy(self, **options):
        """Starts Korvel's proxy, and configures Codex to work through it."""
        proxy = self.korvel.call("start_codex_proxy", options={"preferredPort": 0} | options)
        self.connect_codex(baseUrl=f"http://127.0.0.1:{proxy['port']}/v1", apiKey=proxy["localToken"],
                           providerName="OpenAI")
        return proxy
