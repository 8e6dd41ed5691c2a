import unittest

import dbusmock
from desktop import DesktopTest
from korvel import Refused


class Sleep(DesktopTest):
    def holders(self):
        return [str(what) for what, who, *_ in self.logind.ListInhibitors() if who == "Korvel"]

    def calls(self, service):
        """Returns the calls that the mocked service has received, without the texts that explain them to the user."""
        return [(str(name), *(str(argument) for argument in arguments if not str(argument).startswith("Korvel ")))
                for _, name, arguments in service.GetCalls()]

    def test_prevents_only_the_requested_kinds_of_sleep(self):
        self.logind = self.mock_service("logind")
        screen_saver = self.mock_object("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver")
        screen_saver.AddMethod("", "Inhibit", "ss", "u", "ret = 7")
        screen_saver.AddMethod("", "UnInhibit", "u", "", "")
        session_manager = self.mock_object("org.gnome.SessionManager", "/org/gnome/SessionManager")
        session_manager.AddMethod("", "Inhibit", "susu", "u", "ret = 9")
        session_manager.AddMethod("", "Uninhibit", "u", "", "")

        def set_prevent_sleep(system, display):
            self.korvel.call("set_prevent_sleep", system=system, display=display)

        set_prevent_sleep(system=True, display=False)
        set_prevent_sleep(system=True, display=True)
        self.assertEqual(self.holders(), ["idle:sleep"])
        set_prevent_sleep(system=False, display=True)
        self.eventually(lambda: not self.holders())
        set_prevent_sleep(system=True, display=False)
        self.assertEqual(self.calls(screen_saver), [("Inhibit", "Korvel"), ("UnInhibit", "7")])
        self.korvel.quit()
        self.eventually(lambda: not self.holders())
        self.assertEqual(self.calls(session_manager), [("Inhibit", "Korvel", "0", "4"), ("Uninhibit", "9")] * 2)

    def test_prevents_no_sleep_if_one_of_two_requests_fails(self):
        self.logind = self.mock_service("logind")
        self.mock_object("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver")
        with self.assertRaisesRegex(Refused, "^当前系统无法阻止自动睡眠："):
            self.korvel.call("set_prevent_sleep", system=True, display=True)
        self.eventually(lambda: not self.holders())
        self.korvel.call("set_prevent_sleep", system=False, display=False)

    def test_works_on_a_desktop_without_a_screen_saver(self):
        self.logind = self.mock_service("logind")
        self.korvel.call("set_prevent_sleep", system=True, display=True)
        self.assertEqual(self.holders(), ["idle:sleep"])
        self.korvel.call("set_prevent_sleep", system=False, display=False)
        self.eventually(lambda: not self.holders())

    def test_the_system_stays_awake_without_a_session_bus(self):
        self.logind = self.mock_service("logind")
        self.environment["DBUS_SESSION_BUS_ADDRESS"] = "disabled:"
        self.korvel.call("set_prevent_sleep", system=True, display=False)
        self.assertEqual(self.holders(), ["idle:sleep"])


if __name__ == "__main__":
    unittest.main()
