"""The stand-in for the outside services.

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
    """One that arrived: `headers` in lower case, `body` as text."""

    def __init__(self, line):
        self.method, self.path, self.body = line["method"], line["path"], line["body"]
        self.headers = {name.lower(): value for name, value in line["headers"]}


class Service:
    def __init__(self):
        program = pathlib.Path(runner).with_name("korvel-service")
        self.process = subprocess.Popen([program], stdout=subprocess.PIPE, text=True)
        self.address = self.process.stdout.readline().strip()

    def requests(self, path=""):
        """What has arrived so far at paths with this end."""
        arrived = map(Request, json.loads(self._control("GET", "requests")))
        return [request for request in arrived if request.path.endswith(path)]

    def forget(self):
        """Begins a new list of requests."""
        self._control("DELETE", "requests")

    def fail(self, path, **how):
        """Makes requests to this path fail; service/stand.h tells how."""
        self.tell("faults", path=path, **how)

    def mend(self):
        """Ends all faults. What was held is answered."""
        self.tell("faults", clear=True)

    def tell(self, service, **what):
        """Changes what a service answers; its file tells how."""
        self._control("POST", service, json.dumps(what))

    def stop(self):
        self.process.terminate()
        self.process.wait()
        self.process.stdout.close()

    def _control(self, method, what, body=None):
        request = urllib.request.Request(f"{self.address}/control/{what}", body and body.encode(), method=method)
        with urllib.request.build_opener(urllib.request.ProxyHandler({})).open(request) as answer:
            return answer.read()


class ServiceTest(KorvelTest):
    """Drives the application with the stand-in in place of everything outside."""

    def setUp(self):
        super().setUp()
        self.service = Service()
        self.addCleanup(self.service.stop)
        self.environment |= {"KORVEL_ROUTE_STATE_DEV": "1", "KORVEL_DEV_SERVICE": self.service.address}

    def connect_codex(self, **relay):
        """Lets Codex work with the stand-in's models, or as `relay` says."""
        self.korvel.call("apply_relay_config", config={
            "baseUrl": self.service.address + "/v1", "apiKey": "token", "model": "gpt-5.5", "providerId": "relay",
            "providerName": "Korvel"} | relay)
        # Memories ask models in the background.
        config = self.codex_home / "config.toml"
        changed = self.write("config.new", config.read_text().replace("memories = true", "memories = false"))
        # Korvel may read it at any moment: an empty one would mean that the service is off.
        changed.replace(config)

    def connect_codex_to_proxy(self, **options):
        """Starts Korvel's own proxy, and lets Codex work through it."""
        proxy = self.korvel.call("start_codex_proxy", options={"preferredPort": 0} | options)
        self.connect_codex(baseUrl=f"http://127.0.0.1:{proxy['port']}/v1", apiKey=proxy["localToken"],
                           providerName="OpenAI")
        return proxy
