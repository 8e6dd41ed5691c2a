import subprocess
import unittest
import urllib.request
from unittest import mock

import window
from korvel import Refused
from window import ServiceWindowTest

built, version = window.program, "0.41.50"


class SelfUpdate(ServiceWindowTest):
    def setUp(self):
        super().setUp()
        # Install a copy: the update replaces the program, and other tests need the original.
        self.installed = self.home / "bin/korvel"
        self.installed.parent.mkdir()
        # Strip the copy. Otherwise, the test's update service would need longer to pack it than Korvel waits.
        subprocess.run(["llvm-strip-19", built, "-o", self.installed], check=True)
        replaced = mock.patch.object(window, "program", self.installed)
        replaced.start()
        self.addCleanup(replaced.stop)

    def offer(self, version, program=None, **faults):
        self.service.control("update", program=str(program or self.installed), version=version, notes="更快的启动", **faults)

    def test_the_window_offers_the_update_and_comes_back_as_the_new_version(self):
        before = self.installed.read_bytes()
        for faults, failure in [({"forged": True}, "途中被改动"), ({"cut": True}, "途中被改动"),
                                ({"signed_as": version}, "属于另一个版本")]:
            self.offer("0.41.51", program="/bin/true", **faults)
            with self.subTest(faults), self.assertRaisesRegex(Refused, f"更新包签名校验失败: .*{failure}"):
                self.window.call("prepare_cached_update")
            with self.assertRaisesRegex(Refused, "更新缓存不完整，请重新下载"):
                self.window.call("install_cached_update", expectedVersion="0.41.51")
        self.offer("0.41.49", program="/bin/true")
        self.assertEqual(self.window.call("check_cached_update"), {"version": None, "notes": None, "ready": False})
        self.assertEqual(self.installed.read_bytes(), before)

        self.offer("0.41.51")
        self.assertTrue(self.window.call("prepare_cached_update")["ready"])
        outcome = self.window.call("install_cached_update", expectedVersion="0.41.52")
        self.assertEqual((outcome["installed"], outcome["availableVersion"]), (False, "0.41.51"))
        self.assertEqual(self.installed.read_bytes(), before)

        self.sign_in()
        self.window.press("更新到 v0.41.51")
        self.wait_for("更快的启动")
        page = self.window.page_process()
        self.window.press("更新并重启")
        self.eventually(lambda: self.window.page_process() not in (None, page), self.shown)
        self.window.attach()
        self.eventually(lambda: self.window.call("plugin:app|version") == "0.41.51")
        self.assertEqual(self.window.call("check_cached_update")["version"], None)

    def test_web_pages_cannot_control_the_stand_in(self):
        for headers in ({"origin": "https://evil.example"}, {"host": "evil.example"}):
            request = urllib.request.Request(self.service.address + "/control/update", b"{}", headers)
            with self.subTest(headers), self.assertRaisesRegex(urllib.error.HTTPError, "403"):
                urllib.request.urlopen(request)


if __name__ == "__main__":
    unittest.main()
