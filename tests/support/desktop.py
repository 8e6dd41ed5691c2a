"""Mocks of desktop services, on D-Bus buses that only the test uses.

    class Sleep(DesktopTest):
        def test_something(self):
            logind = self.mock_service("logind")
"""

import os
import subprocess

import dbus
import dbusmock
from korvel import KorvelTest


class DesktopTest(dbusmock.DBusTestCase, KorvelTest):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        for name in ("DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"):
            bus = subprocess.Popen(["dbus-daemon", "--session", "--nofork", "--print-address"],
                                   stdout=subprocess.PIPE, text=True)
            cls.addClassCleanup(bus.communicate)
            cls.addClassCleanup(bus.terminate)
            os.environ[name] = bus.stdout.readline().strip()

    def setUp(self):
        super().setUp()
        del self.environment["DBUS_SESSION_BUS_ADDRESS"], self.environment["DBUS_SYSTEM_BUS_ADDRESS"]
        self.environment |= {name: os.environ[name]
                             for name in ("DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS")}

    def mock_service(self, template, **parameters):
        """Starts one of dbusmock's ready-made services and returns its D-Bus object. `GetMethodCalls` returns the calls
        that the object has received."""
        process, service = self.spawn_server_template(template, parameters, stdout=subprocess.DEVNULL)
        self._end_later(process)
        return service

    def mock_object(self, name, path):
        """Returns a new object on the session bus. It has no methods until `AddMethod` adds some."""
        process = self.spawn_server(name, path, name, stdout=subprocess.DEVNULL)
        self._end_later(process)
        return dbus.Interface(self.get_dbus().get_object(name, path), dbusmock.MOCK_IFACE)

    def _end_later(self, process):
        self.addCleanup(process.wait)
        self.addCleanup(process.terminate)
