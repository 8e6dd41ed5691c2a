import unittest

import dbusmock
from desktop import DesktopTest
from korvel import KorvelTest, Refused


class Notifications(DesktopTest):
    def shown(self):
        """Returns title and body of each notification. Their action needs a name, or else Xfce shows no button for
        it."""
        calls = self.desktop.GetMethodCalls("Notify", dbus_interface=dbusmock.MOCK_IFACE)
        self.assertTrue(all(list(arguments[5]) == ["default", "打开"] for _, arguments in calls))
        return [(str(arguments[3]), str(arguments[4])) for _, arguments in calls]

    def click(self, notification):
        self.desktop.EmitSignal("", "ActionInvoked", "us", [notification, "default"],
                                dbus_interface=dbusmock.MOCK_IFACE)

    def test_a_click_tells_the_page_which_view_to_open(self):
        self.desktop = self.mock_service("notification_daemon")
        self.assertEqual(self.korvel.call("notification_authorization"), "authorized")
        team = {"view": "team", "workspaceId": "w1"}
        self.korvel.call("notify_system", title="A & B", body="<b>1 & 2</b>", target={"view": "plans"})
        self.korvel.call("notify_system", title="Team", body="", target=team)
        self.assertEqual(self.shown(), [("A & B", "&lt;b&gt;1 &amp; 2&lt;/b&gt;"), ("Team", "")])

        self.assertIsNone(self.korvel.call("pending_notification_activation"))
        self.click(2)
        self.korvel.wait_for("notification-activation")
        activation = self.korvel.call("pending_notification_activation")
        self.assertEqual(activation["target"], team)
        self.korvel.call("acknowledge_notification_activation", id="another")
        self.assertEqual(self.korvel.call("pending_notification_activation"), activation)
        self.korvel.call("acknowledge_notification_activation", id=activation["id"])
        self.assertIsNone(self.korvel.call("pending_notification_activation"))

    def test_a_local_notification_appears_once_and_not_while_the_user_looks_at_the_window(self):
        self.desktop = self.mock_service("notification_daemon", capabilities="body")

        def notify(kind, title, key=None):
            self.korvel.call("notify_local", input={"kind": kind, "title": title, "body": "<1>", "dedupeKey": key})

        notify("phone_turn", "while the window is in front", "a")
        notify("announcement", "always", "a")
        self.korvel.user("close_window", window="main")
        notify("phone_turn", "task", "a")
        notify("phone_turn", "the same task", "a")
        notify("phone_turn", "without a key")
        notify("phone_turn", "without a key")
        self.korvel.call("notify_system", title="last", body="", target={"view": "overview"})
        self.assertEqual([title for title, _ in self.shown()],
                         ["always", "task", "without a key", "without a key", "last"])
        self.click(2)
        self.korvel.wait_for("notification-activation")
        self.assertEqual(self.korvel.call("pending_notification_activation")["target"], {"view": "zelvo"})


class NoDesktop(KorvelTest):
    def test_reports_that_there_is_no_notification_service(self):
        self.assertEqual(self.korvel.call("notification_authorization"), "unknown")
        with self.assertRaisesRegex(Refused, "^系统通知不可用$"):
            self.korvel.call("notify_system", title="", body="", target={"view": "overview"})
        with self.assertRaisesRegex(Refused, "missing field `workspaceId`"):
            self.korvel.call("notify_system", title="", body="", target={"view": "team"})
        log = self.logs / "notifications.log"
        self.eventually(lambda: log.exists() and "未检测到系统通知服务" in log.read_text())
        self.assertIn("初始化: bundle=com.brellan.desktop, authorization=Unknown", log.read_text())


if __name__ == "__main__":
    unittest.main()
