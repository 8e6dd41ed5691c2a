"""The stand-in for the outside services.

    service = Service()
    test.addCleanup(service.stop)
    service.requests("/v1/responses")[0].headers["authorization"]
"""

import json
import pathlib
import subprocess
import urllib.request

from korvel import runner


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
