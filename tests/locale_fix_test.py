import contextlib
import os
import pathlib
import re
import signal
import unittest

from korvel import KorvelTest
from service import Service


class LocaleFix(KorvelTest):
    config = {"wsBase": "ws://127.0.0.1:1", "authToken": "t", "deviceId": "d"}

    def setUp(self):
        super().setUp()
        self.environment |= {"GSETTINGS_BACKEND": "keyfile", "XDG_CONFIG_HOME": str(self.home / "config")}

    def fix(self, **more):
        return self.korvel.call("fix_codex_locale", config=self.config, **more)

    def write_settings(self, mode, script):
        return self.write("config/glib-2.0/settings/keyfile",
                          f"[system/proxy]\nmode='{mode}'\nautoconfig-url='{script}'\n")

    def install_application(self):
        """Installs a program in place of ChatGPT's app. When opened, it sends a request through the proxy in the
        desktop's settings, and then waits for a minute at most."""
        bundle = self.home / "Applications/ChatGPT.app/Contents"
        self.write(bundle / "Info.plist", """<?xml version="1.0"?><plist version="1.0"><dict>
            <key>CFBundleIdentifier</key><string>com.openai.codex</string></dict></plist>""")
        program = self.write(bundle / "MacOS/ChatGPT", "")
        program.write_bytes(pathlib.Path("/bin/bash").read_bytes())
        program.chmod(0o755)
        self.program("open", f"""
            setsid '{program}' -c 'for i in {{1..600}}; do sleep 0.1; done' app-server >/dev/null 2>&1 &
            script=$(sed -n "s/^autoconfig-url='\\(.*\\)'/\\1/p" "$XDG_CONFIG_HOME/glib-2.0/settings/keyfile")
            proxy=$(curl -s "$script" | sed -n 's/.*PROXY \\([0-9.:]*\\)".*/\\1/p')
            curl -s -m 2 -p -x "http://$proxy" http://chatgpt.com:443/ >/dev/null 2>&1 &""")
        self.addCleanup(self.end_application, program)

    @staticmethod
    def end_application(program):
        for process in pathlib.Path("/proc").glob("[0-9]*"):
            with contextlib.suppress(OSError):
                if os.readlink(process / "exe") == str(program):
                    os.kill(int(process.name), signal.SIGKILL)

    def test_it_changes_nothing_without_the_application_or_if_the_user_has_a_proxy(self):
        settings = self.write_settings("auto", "http://company.example/a.pac")
        own = settings.read_text()
        self.assertEqual(self.fix()["reason"], "not_installed")

        self.install_application()
        outcome = self.fix()
        self.assertEqual((outcome["reason"], outcome["systemProxyReason"], outcome["canOverride"]),
                         ("proxy_not_applied", "foreign_proxy", True), outcome)
        self.assertEqual(outcome["detected"][0], {"kind": "system_pac", "name": "http://company.example/a.pac"})
        outcome = self.fix(acknowledgedPreflightReason="foreign_proxy")
        self.assertEqual((outcome["systemProxyReason"], outcome["canOverride"]), ("foreign_proxy", False))
        self.assertEqual(settings.read_text(), own)
        self.assertIsNone(self.korvel.call("finish_codex_locale_fix"))

    def test_the_application_uses_the_tunnel_and_the_desktops_settings_are_always_restored(self):
        service = Service()
        self.addCleanup(service.stop)
        self.config = self.config | {"wsBase": service.address.replace("http", "ws") + "/remote-ws"}
        settings = self.write_settings("none", "")
        own = settings.read_text()
        self.install_application()

        # If this computer's network doesn't seem to need the language fix, the first call only returns a reason against
        # it. The second call confirms that the user wants the fix anyway.
        acknowledged = self.fix()["systemProxyReason"]
        # If the first call has returned no reason, it has already applied the fix. The second call must work anyway.
        outcome = self.fix(acknowledgedPreflightReason=acknowledged)
        self.assertTrue(outcome["ok"] and outcome["awaitingConfirmation"], outcome)
        port = re.search(r"http://127\.0\.0\.1:(\d+)/korvel-proxy\.pac", settings.read_text())[1]

        self.korvel.process.kill()
        self.korvel.process.wait()
        # The desktop's proxy settings still name the port of the killed Korvel, so no other user may get that port.
        self.check_nobody_can_take(int(port))
        self.stop_korvel()
        self.korvel.call("codex_app_running")
        self.eventually(lambda: "korvel-proxy" not in settings.read_text())
        self.assertEqual(sorted(settings.read_text().split()), sorted(own.split()))

        self.assertTrue(self.fix(acknowledgedPreflightReason=acknowledged)["ok"])
        self.assertIn("/korvel-proxy.pac", settings.read_text())
        self.korvel.quit()
        self.assertEqual(sorted(settings.read_text().split()), sorted(own.split()))


if __name__ == "__main__":
    unittest.main()
