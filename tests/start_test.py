import contextlib
import socket
import sqlite3
import unittest

from korvel import KorvelTest, Refused, patience


class Start(KorvelTest):
    def test_answers_commands_and_ends_with_its_input(self):
        self.assertIsNone(self.korvel.call("set_tray_active", active=True))
        self.assertTrue((self.cache / "tray/tray-active.png").exists())
        with self.assertRaisesRegex(Refused, "invalid args `active` for command `set_tray_active`"):
            self.korvel.call("set_tray_active", active="yes")
        self.assertEqual(self.korvel.quit(), 0)

    def test_quitting_from_the_tray_asks_while_codex_depends_on_it(self):
        # The proxy may not be running, for example without a network. Codex still depends on Korvel if its
        # configuration names the proxy.
        configuration = '[model_providers.custom.http_headers]\nx-korvel-client = "desktop"\n'
        for running, begin in (
                (True, lambda: self.korvel.call("start_codex_proxy", options={})),
                (False, lambda: self.write(".codex/config.toml", 'model_provider = "custom"\n' + configuration))):
            begin()
            self.korvel.user("answer", button=1)
            self.korvel.user("choose_tray_item", item="tray_quit")
            self.assertEqual(self.korvel.call("codex_proxy_status")["running"], running)
            self.korvel.user("answer", button=0)
            self.korvel.user("choose_tray_item", item="tray_quit")
            self.assertEqual(self.korvel.process.wait(patience), 0)
            self.stop_korvel()

    def test_the_window_responds_while_a_port_is_taken_and_a_database_locked(self):
        with contextlib.closing(sqlite3.connect(self.write(".cc-switch/cc-switch.db", ""))) as other, \
                socket.create_server(("127.0.0.1", 0)) as taken:
            other.executescript("CREATE TABLE providers (id); BEGIN EXCLUSIVE")
            self.korvel.start("start_codex_proxy", options={"preferredPort": taken.getsockname()[1]})
            scan = self.korvel.start("scan_cc_switch_codex_providers")
            self.assertEqual(self.korvel.call("plugin:window|title"), "Korvel")
            self.assertFalse([line for line in self.korvel.lines if line.get("id") == scan.number])
            other.rollback()
        self.assertIsNotNone(scan.result()["message"])

    def test_starts_if_the_trays_picture_cannot_be_saved(self):
        self.write(self.cache, "a file where the folder should be")
        self.assertIsNone(self.korvel.call("set_tray_active", active=True))
        self.assertEqual(self.korvel.quit(), 0)


if __name__ == "__main__":
    unittest.main()
