import base64
import http.server
import json
import socket
import threading
import unittest

from korvel import KorvelTest, Refused
from tls import TlsRelay


class Relay:
    """A server on this machine. `answer` returns status, headers and body for a request's path."""

    def __init__(self, test, answer=lambda path: (200, {}, '{"ok": true}')):
        relay = self
        self.requests = []

        class Handler(http.server.BaseHTTPRequestHandler):
            protocol_version = "HTTP/1.1"

            def do_GET(self):
                body = self.rfile.read(int(self.headers.get("content-length", 0))).decode()
                relay.requests.append((self.command, self.path, dict(self.headers), body))
                status, headers, text = answer(self.path)
                self.send_response_only(status)
                for name, value in headers.items():
                    self.send_header(name, value)
                self.send_header("content-length", str(len(text.encode())))
                self.end_headers()
                self.wfile.write(text.encode())

            do_POST = do_GET

            def log_message(self, *_):
                pass

        self.server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler)
        self.server.daemon_threads = True
        threading.Thread(target=self.server.serve_forever, daemon=True).start()
        test.addCleanup(self.stop)
        self.origin = f"http://127.0.0.1:{self.server.server_port}"

    def stop(self):
        self.server.shutdown()
        self.server.server_close()


def route(id, origin, primary=False):
    return {"id": id, "name": id, "baseUrl": origin + "/v1", "primary": primary}


def preferences(*origins, manual=None):
    routes = [route(f"r{i}", origin, i == 0) for i, origin in enumerate(origins)]
    return {"catalog": {"schemaVersion": 1, "version": "1", "routes": routes}, "custom": [], "manualId": manual}


class Servers(KorvelTest):
    def ask(self, origin):
        """Sends a request. Returns the status of the response."""
        return self.korvel.call("desktop_route_fetch", url=origin + "/", method="POST", headers={}, body="{}",
                                timeoutMs=4000, useActiveRoute=False)["status"]

    def test_a_server_whose_first_address_is_silent_is_reached_at_the_second(self):
        relay = TlsRelay(self, "127.0.0.3")
        port = relay.server.server_port
        relay.resolve_to("127.0.0.2", "127.0.0.3")
        self.launch_prefix = relay.launch_prefix()
        # Make the first address accept no connection: its queue has room for only one, and the test itself fills it.
        with socket.create_server(("127.0.0.2", port), backlog=0), socket.create_connection(("127.0.0.2", port)):
            self.assertEqual(self.ask(f"https://{relay.name}:{port}"), 200)

    def test_trusts_the_certificate_authorities_of_the_system_and_the_user(self):
        relay = TlsRelay(self)
        own, foreign = relay.certificate, relay.foreign
        before = self.environment
        for known_to_system, variables, settings, believed in (
            (False, {}, "", False),
            (False, {"SSL_CERT_FILE": own}, "", True),
            (False, {}, 'SSL_CERT_FILE="$HOME/${FOLDER}/own.pem" # office', True),
            (False, {}, f"CODEX_CA_CERTIFICATE={own}", False),
            (False, {"CODEX_CA_CERTIFICATE": own, "SSL_CERT_FILE": foreign}, "", True),
            (True, {"SSL_CERT_FILE": foreign}, "", True),
            (True, {"SSL_CERT_DIR": str(self.home)}, "", True),
            (True, {"CODEX_CA_CERTIFICATE": foreign}, "", True),
        ):
            with self.subTest(known_to_system=known_to_system, variables=variables, settings=settings):
                self.stop_korvel()
                self.launch_prefix = relay.launch_prefix() if known_to_system else ()
                self.environment = before | variables
                self.write(".codex/.env", "FOLDER=tls\n" + settings)
                if believed:
                    self.assertEqual(self.ask(relay.origin), 200)
                else:
                    self.assertRaisesRegex(Refused, '"cause":"connect"', self.ask, relay.origin)


class Proxy(KorvelTest):
    def test_saves_the_choice_of_the_proxy(self):
        file = self.data / "network-proxy.json"
        self.assertEqual(self.korvel.call("network_proxy_preference"), {"mode": "direct"})
        self.assertEqual(file.read_bytes(), b'{"mode":"direct"}')
        self.assertEqual(self.korvel.call("set_network_proxy_mode", mode="system"), {"mode": "system"})
        self.assertEqual(self.korvel.wait_for("network-proxy-changed"), {"mode": "system"})
        with self.assertRaisesRegex(Refused, "unknown variant `pac`, expected `direct` or `system`"):
            self.korvel.call("set_network_proxy_mode", mode="pac")

        file.write_text("damaged")
        self.stop_korvel()
        with self.assertRaisesRegex(Refused, "^无法读取网络连接设置$"):
            self.korvel.call("network_proxy_preference")
        self.assertEqual(file.read_text(), "damaged")
        file.unlink()
        file.mkdir()
        with self.assertRaisesRegex(Refused, "^无法保存网络连接设置$"):
            self.korvel.call("set_network_proxy_mode", mode="system")


class SystemProxy(KorvelTest):
    """Checks through which proxy a request leaves. The mode is "system" unless a test names another one."""

    def setUp(self):
        super().setUp()
        self.asked = []
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.addCleanup(self.listener.close)
        self.port = self.listener.getsockname()[1]
        threading.Thread(target=self.refuse, daemon=True).start()
        self.environment["GSETTINGS_BACKEND"] = "keyfile"
        self.environment["XDG_CONFIG_HOME"] = str(self.home / "config")

    def refuse(self):
        try:
            while True:
                connection, _ = self.listener.accept()
                with connection:
                    line, *self.headers = connection.recv(4096).decode().splitlines()
                    self.asked.append(line)
                    connection.sendall(b"HTTP/1.1 403 Forbidden\r\ncontent-length: 0\r\n\r\n")
        except OSError:
            pass

    def check(self, taken, info, environment={}, settings="", mode="system", limit_ms=500):
        self.stop_korvel()
        self.asked.clear()
        self.write("config/glib-2.0/settings/keyfile", settings)
        self.write(self.data / "network-proxy.json", json.dumps({"mode": mode}))
        before, self.environment = self.environment, self.environment | environment
        with self.assertRaisesRegex(Refused, '"cause":"connect"' if taken else '"cause":'):
            self.korvel.call("desktop_route_fetch", url="https://192.0.2.1/", method="GET", headers={},
                             timeoutMs=20000 if taken else limit_ms, useActiveRoute=False)
        self.assertEqual(self.asked, ["CONNECT 192.0.2.1:443 HTTP/1.1"] if taken else [])
        found = self.korvel.call("system_proxy_info")
        self.assertTrue(found.pop("probed"))
        self.assertEqual({name: value for name, value in found.items() if value}, info)
        self.environment = before

    def test_follows_codexs_settings_then_environment_then_fixed_proxy_then_script(self):
        here = f"127.0.0.1:{self.port}"
        self.check(False, {}, {"HTTPS_PROXY": here}, mode="direct")
        self.check(True, {}, {"HTTPS_PROXY": here})
        self.check(True, {}, {"all_proxy": f"http://{here}", "no_proxy": "example.com"})
        self.check(False, {}, {"https_proxy": here, "NO_PROXY": "example.com, 192.0.2.0/24"})
        settings = self.write(".codex/.env", f"HTTPS_PROXY={here}")
        self.check(True, {}, {"HTTPS_PROXY": "http://127.0.0.1:1"})
        settings.unlink()

        fixed = f"[system/proxy]\nmode='manual'\nignore-hosts=[%s]\n[system/proxy/https]\nhost='127.0.0.1'\nport={self.port}\n"
        self.check(True, {"fixed": True}, settings=fixed % "'10.0.0.0/8'")
        self.check(False, {"fixed": True}, settings=fixed % "'192.0.2.1'")

        only = f"[system/proxy]\nmode='manual'\n[system/proxy/http]\nhost='127.0.0.1'\nport={self.port}\n"
        user = "use-authentication=true\nauthentication-user='me'\nauthentication-password='p@ss:1'\n"
        self.check(True, {"fixed": True}, settings=only + user)
        self.assertIn("Proxy-Authorization: Basic " + base64.b64encode(b"me:p@ss:1").decode(), self.headers)

        plasma = "[Proxy Settings]\nProxyType=1\nhttpProxy=http://127.0.0.1 %s\nNoProxyFor=10.0.0.0/8\n"
        self.write("config/kioslaverc", plasma % self.port)
        self.check(True, {"fixed": True}, {"XDG_CURRENT_DESKTOP": "KDE"})

        script = self.write("proxy.pac", f"function FindProxyForURL(url, host) {{ return 'PROXY {here}'; }}")
        auto = "[system/proxy]\nmode='auto'\nautoconfig-url='%s'\n"
        self.check(True, {"pac": True, "pacUrl": script.as_uri()}, settings=auto % script.as_uri())
        relay = TlsRelay(self)
        self.launch_prefix = relay.launch_prefix()
        script.write_text(f"function FindProxyForURL() {{ return 'HTTPS {relay.origin.removeprefix('https://')}'; }}")
        self.check(False, {"pac": True, "pacUrl": script.as_uri()}, settings=auto % script.as_uri(), limit_ms=20000)
        self.assertEqual(relay.tunnels, ["192.0.2.1:443"])
        # If the system's proxy script is broken, Korvel must not send any request.
        script.write_text("broken(")
        self.check(False, {"pac": True, "pacUrl": script.as_uri()}, settings=auto % script.as_uri(), limit_ms=20000)
        self.korvel.quit()
        self.assertIn("[system-pac-proxy] the system's proxy script failed: SyntaxError", self.korvel.errors)


class Routes(KorvelTest):
    def setUp(self):
        super().setUp()
        self.environment["KORVEL_ROUTE_STATE_DEV"] = "1"
        self.folder = self.home / "Library/Application Support/com.brellan.desktop.dev"

    def configure(self, origin, wanted, revision):
        return self.korvel.call("configure_network_route", origin=origin, preferences=wanted,
                                expectedRevision=revision)

    def test_keeps_the_route_that_the_page_commits(self):
        a, b = "http://localhost:1001", "https://127.0.0.1:1002"
        self.assertTrue(self.korvel.call("network_route_is_dev"))
        empty = {"origin": None, "origins": [], "revision": 0, "preferences": None, "catalog": None, "manualId": None}
        self.assertEqual(self.korvel.call("network_route_snapshot"), empty)
        with self.assertRaisesRegex(Refused, "^线路尚未初始化$"):
            self.korvel.call("choose_network_route", samples=[])

        wanted = preferences(a, b, manual="r1")
        state = {"origin": a, "origins": [a, b], "revision": 1, "preferences": wanted,
                 "catalog": wanted["catalog"], "manualId": "r1"}
        self.assertEqual(self.configure(a, wanted, 0), {"status": "applied", "state": state})
        self.assertEqual(self.korvel.wait_for("desktop-network-route-changed"), state)
        self.assertEqual(self.configure(b, wanted, 0), {"status": "superseded", "state": state})

        for origin, refused, text in [
            (a, preferences("https://relay.example"), "开发环境不能使用生产线路清单"),
            ("http://localhost:9", wanted, "线路清单无效"),
            (a, preferences(a, a), "线路清单无效"),
        ]:
            with self.subTest(text), self.assertRaisesRegex(Refused, f"^{text}$"):
                self.configure(origin, refused, 1)

        self.stop_korvel()
        self.assertEqual(self.korvel.call("network_route_snapshot"), state)

    def test_drops_a_saved_route_that_may_not_be_used_here(self):
        wanted = preferences("https://relay.korvel-service.example")
        stored = {"version": 1, "origin": "https://relay.korvel-service.example", "revision": 7, "preferences": wanted}
        self.write(self.folder / "network-route.json", json.dumps(stored))
        state = self.korvel.call("network_route_snapshot")
        self.assertEqual((state["origin"], state["revision"], state["preferences"]), (None, 0, wanted))
        self.korvel.quit()
        self.assertIn("[network-route] stored route rejected for current application environment",
                      self.korvel.errors)

    def test_fails_over_to_a_route_that_answers(self):
        bad = Relay(self, lambda path: (200, {}, '{"ok": false}'))
        good = Relay(self)
        gone = "http://127.0.0.1:1"
        wanted = preferences(gone, bad.origin, good.origin, manual="r0")
        self.configure(gone, wanted, 0)
        failed = {"origin": gone, "revision": 1}
        state = self.korvel.call("failover_network_route", failed=failed)
        self.assertEqual((state["origin"], state["revision"], state["manualId"]), (good.origin, 2, "r0"))
        self.assertEqual(self.korvel.wait_for("desktop-network-route-changed", where=lambda s: s["revision"] == 2), state)
        self.assertRegex(good.requests[0][1], r"^/api/health\?routeProbe=\d+-\w+$")

        # The page may report late that the former address of Korvel's service has failed. Then Korvel returns the
        # present address without searching again.
        self.assertEqual(self.korvel.call("failover_network_route", failed=failed), state)
        self.assertEqual(len(good.requests), 1)
        good.stop()
        self.assertIsNone(self.korvel.call("failover_network_route", failed={"origin": good.origin, "revision": 2}))

    def test_fetches_for_the_page(self):
        elsewhere = Relay(self)

        def answer(path):
            return {
                "/moved?a=b": (307, {"location": "/api/x?y"}, ""),
                "/away": (302, {"location": elsewhere.origin + "/"}, "stay"),
            }.get(path, (401, {"X-Korvel-Gate": "a", "x-korvel-gate": "b"}, "nein\x00"))

        relay = Relay(self, answer)
        self.configure(relay.origin, preferences(relay.origin), 0)

        def fetch(url, active=True, timeout=5000):
            return self.korvel.call("desktop_route_fetch", url=url, method="POST", headers={"authorization": "Bearer t"},
                                    body="{}", timeoutMs=timeout, useActiveRoute=active)

        fetched = fetch("https://anything.example/moved?a=b")
        self.assertEqual((fetched["status"], fetched["body"], fetched["headers"]["x-korvel-gate"]), (401, "nein\x00", "a, b"))
        method, path, headers, body = relay.requests[-1]
        self.assertEqual((method, path, headers["authorization"], body), ("POST", "/api/x?y", "Bearer t", "{}"))

        # Korvel doesn't follow redirects to other servers, since these would get the user's token.
        self.assertEqual(fetch("https://anything.example/away")["body"], "stay")
        self.assertEqual(elsewhere.requests, [])

        relay.stop()
        token = {"origin": relay.origin, "revision": 1}
        for url, active, failure in [
            ("https://anything.example/", True, {"cause": "connect", "route": token}),
            ("http://127.0.0.1:1/", False, {"cause": "connect", "route": None}),
            ("http://example.com/", False, {"cause": "other", "route": None}),
        ]:
            with self.subTest(url), self.assertRaises(Refused) as refused:
                fetch(url, active)
            self.assertEqual(json.loads(str(refused.exception)), failure)

    def test_reads_the_catalog_of_the_development_mode(self):
        wanted = preferences("http://127.0.0.1:1001")["catalog"]
        self.write(self.folder / "relay-routes.dev.json", json.dumps(wanted))
        self.assertEqual(self.korvel.call("fetch_relay_route_catalog", source="oss"), wanted)
        for source, text, content in [
            ("oss", "暂时无法读取线路清单", "{}"),
            ("oss", "线路清单过大", " " * (1 << 20) + "{}"),
            ("site", "开发环境使用独立开发清单，不读取生产站点清单", ""),
            ("cdn", "线路清单来源无效", ""),
        ]:
            self.write(self.folder / "relay-routes.dev.json", content)
            with self.subTest(source), self.assertRaisesRegex(Refused, f"^{text}$"):
                self.korvel.call("fetch_relay_route_catalog", source=source)


if __name__ == "__main__":
    unittest.main()
