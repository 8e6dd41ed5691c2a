"""Stand-ins for the desktop's own services, on buses that only the test knows.

    class Sleep(DesktopTest):
        def test_something(self):
            logind = self.service("logind")
"""

import dbusmock
from korvel import KorvelTest


class DesktopTest(dbusmock.DBusTestCase, KorvelTest):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.start_session_bus()
        cls.start_system_bus()

    def setUp(self):
        super().setUp()
        del self.environment["DBUS_SESSION_BUS_ADDRESS"], self.environment["DBUS_SYSTEM_BUS_ADDRESS"]
        self.environment |= {name: dbusmock.testcase.os.environ[name]
                             for name in ("DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS")}

    def service(self, template, **parameters):
        """Starts the stand-in and gives its object; `GetMethodCalls` tells what was asked of it."""
        process, service = self.spawn_server_template(template, parameters)
        self.addCleanup(process.wait)
        self.addCleanup(process.terminate)
        return service
