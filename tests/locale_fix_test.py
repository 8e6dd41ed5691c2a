import unittest

from korvel import KorvelTest


class LocaleFix(KorvelTest):
    config = {"wsBase": "ws://127.0.0.1:1", "authToken": "t", "deviceId": "d"}

    def test_it_changes_nothing_without_the_application_or_beside_the_users_own_proxy(self):
        self.environment |= {"GSETTINGS_BACKEND": "keyfile", "XDG_CONFIG_HOME": str(self.home / "config")}
        own = "[system/proxy]\nmode='auto'\nautoconfig-url='http://company.example/a.pac'\n"
        settings = self.write("config/glib-2.0/settings/keyfile", own)
        fix = lambda **more: self.korvel.call("fix_codex_locale", config=self.config, **more)
        self.assertEqual(fix()["reason"], "not_installed")

        bundle = self.home / "Applications/ChatGPT.app/Contents"
        self.write(bundle / "Info.plist", """<?xml version="1.0"?><plist version="1.0"><dict>
            <key>CFBundleIdentifier</key><string>com.openai.codex</string></dict></plist>""")
        outcome = fix()
        self.assertEqual((outcome["reason"], outcome["systemProxyReason"], outcome["canOverride"]),
                         ("proxy_not_applied", "foreign_proxy", True), outcome)
        self.assertEqual(outcome["detected"][0], {"kind": "system_pac", "name": "http://company.example/a.pac"})
        outcome = fix(acknowledgedPreflightReason="foreign_proxy")
        self.assertEqual((outcome["systemProxyReason"], outcome["canOverride"]), ("foreign_proxy", False))
        self.assertEqual(settings.read_text(), own)
        self.assertIsNone(self.korvel.call("finish_codex_locale_fix"))


if __name__ == "__main__":
    unittest.main()
