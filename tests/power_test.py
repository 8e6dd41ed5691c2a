import unittest

import dbusmock
from desktop import DesktopTest
from korvel import Refused


class Sleep(DesktopTest):
    def holders(self):
        return [str(what) for what, who, *_ in self.logind.ListInhibitors() if who == "Korvel"]

    def test_holds_what_is_asked_for_and_no_more(self):
        self.logind = self.service("logind")
        screen_saver = self.object("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver")
        screen_saver.AddMethod("", "Inhibit", "ss", "u", "ret = 7")
        screen_saver.AddMethod("", "UnInhibit", "u", "", "")

        def set_prevent_sleep(system, display):
            self.korvel.call("set_prevent_sleep", system=system, display=display)

        set_prevent_sleep(system=True, display=False)
        set_prevent_sleep(system=True, display=True)
        self.assertEqual(self.holders(), ["idle:sleep"])
        set_prevent_sleep(system=False, display=True)
        self.eventually(lambda: not self.holders())
        set_prevent_sleep(system=True, display=False)
        calls = [(str(name), [str(argument) for argument in arguments][:1])
                 for _, name, arguments in screen_saver.GetCalls()]
        self.assertEqual(calls, [("Inhibit", ["Korvel"]), ("UnInhibit", ["7"])])
        self.korvel.quit()
        self.eventually(lambda: not self.holders())

    def test_takes_nothing_when_one_of_two_fails(self):
        self.logind = self.service("logind")
        self.object("org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver")
        with self.assertRaisesRegex(Refused, "^当前系统无法阻止自动睡眠："):
            self.korvel.call("set_prevent_sleep", system=True, display=True)
        self.eventually(lambda: not self.holders())
        self.korvel.call("set_prevent_sleep", system=False, display=False)

    def test_a_desktop_without_a_screen_saver_needs_no_asking(self):
        self.logind = self.service("logind")
        self.korvel.call("set_prevent_sleep", system=True, display=True)
        self.assertEqual(self.holders(), ["idle:sleep"])
        self.korvel.call("set_prevent_sleep", system=False, display=False)
        self.eventually(lambda: not self.holders())


if __name__ == "__main__":
    unittest.main()
