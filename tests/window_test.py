import contextlib
import http.server
import os
import signal
import subprocess
import threading
import unittest

import dbus
from desktop import DesktopTest
from korvel import Refused, patience
from window import WindowTest


class ForeignSite(http.server.ThreadingHTTPServer):
    """A web server that records its visitors."""

    def __init__(self):
        site = self
        self.visits = []

        class Handler(http.server.BaseHTTPRequestHandler):
            def do_GET(self):
                site.visits.append(self.path)
                self.send_response(200)
                self.send_header("Access-Control-Allow-Origin", "*")
                self.end_headers()

            def log_message(self, *_):
                pass

        super().__init__(("127.0.0.1", 0), Handler)
        self.address = f"http://127.0.0.1:{self.server_port}"
        threading.Thread(target=self.serve_forever, daemon=True).start()


class RealWindow(WindowTest):
    def test_the_page_talks_with_native_code(self):
        self.assertEqual(self.window.call("plugin:app|version"), "0.41.50")
        with self.assertRaisesRegex(Refused, "^Command open_sesame not found$"):
            self.window.call("open_sesame")
        heard = self.window.run("""
            const heard = new Promise((resolve) => __shell.listen("greeting", resolve));
            await __shell.invoke("plugin:event|emit", { event: "greeting", payload: { text: "你好" } });
            return heard;""")
        self.assertEqual(heard, {"text": "你好"})

        self.pass_setup()
        self.window.type("input", "13800138000")
        self.assertEqual(self.window.run("return document.querySelector('input').value"), "13800138000")
        self.assertEqual(self.quit(), 0)

    def test_closing_hides_the_window_and_starting_again_shows_it(self):
        def visible():
            return self.window.call("plugin:window|is_visible")

        place = self.window.call("plugin:window|outer_position")
        self.window.close()
        self.eventually(lambda: not visible())
        # The hidden page works on at its usual speed. By default, WebKit would run its timers only once a second.
        steps = """
            const pauses = [];
            for (let step = 0; step < 11; ++step) {
              const start = performance.now();
              await new Promise((resolve) => setTimeout(resolve, 10));
              pauses.push(performance.now() - start);
            }
            return pauses.sort((a, b) => a - b)[5];"""
        self.assertLess(self.window.run(steps), 500)

        self.assertEqual(self.window.start_again(), 0)
        self.eventually(visible)
        self.assertEqual(self.window.call("plugin:window|outer_position"), place)
        # GNOME needs this timestamp to bring the window forward while the list of notifications is open.
        self.eventually(lambda: "_TIME" in self.window.property("_NET_STARTUP_ID"))

    def test_it_ends_properly_when_the_desktop_is_gone(self):
        self.write(f"{self.data}/cli-enabled", "")
        endpoint = self.data / "cli-endpoint.json"
        self.window.text("h1")
        self.eventually(endpoint.exists)
        self.window.screen.terminate()  # Desktops on X11 give no other sign when the user logs out.
        self.assertEqual(self.window.process.wait(patience), 0)
        self.assertFalse(endpoint.exists())

    def test_a_window_that_grows_is_centred_at_its_new_size(self):
        self.window.text("h1")  # Wait until the page has given the window its first size.
        for width, height in ((700, 700), (1160, 780)):
            self.window.run("""
                await __shell.invoke("plugin:window|set_size", { width: given[0], height: given[1] });
                await __shell.invoke("plugin:window|center");""", width, height)
            centre = {"x": (1280 - width) // 2, "y": (900 - height) // 2}
            self.eventually(lambda: self.window.call("plugin:window|outer_position") == centre)

    def test_the_page_is_dark_on_a_dark_desktop(self):
        self.write(".themes/Night/gtk-3.0/gtk.css", "@define-color theme_bg_color #222;")
        self.write(".config/gtk-3.0/settings.ini", "[Settings]\ngtk-theme-name=Night\n")
        self.eventually(lambda: self.window.run("return document.documentElement.classList.contains('dark')"))

    def test_the_window_grows_with_large_text_but_not_beyond_the_screen(self):
        self.write(".Xdefaults", "Xft.dpi: 144\n")
        size = {"width": 1140, "height": 868}  # 760 x 720 for the page, on a screen of 1280 x 900.
        self.eventually(lambda: self.window.call("plugin:window|outer_size") == size)

    def test_on_a_small_screen_the_whole_window_can_be_seen(self):
        self.environment["GDK_SCALE"] = "2"  # Leaves 640 x 450 of the screen.
        self.eventually(lambda: self.window.call("plugin:window|outer_size") == {"width": 1216, "height": 836})

    def test_other_sites_are_not_loaded_and_frames_can_call_nothing(self):
        site = ForeignSite()
        self.addCleanup(site.server_close)
        self.addCleanup(site.shutdown)
        self.window.run("""
            const [site] = given;
            const frame = document.createElement("iframe");
            frame.src = site + "/frame";
            document.body.append(frame);
            location.href = site + "/page";
            await fetch(site + "/data").catch(() => {});""", site.address)
        with self.assertRaisesRegex(Refused, "not allowed"):
            self.window.run("""
                const frame = document.createElement("iframe");
                document.body.append(frame);
                const { shell } = frame.contentWindow.webkit.messageHandlers;
                return await shell.postMessage("plugin:app|version\\n{}");""")
        self.assertEqual(self.window.run("return location.href"), "app://localhost/index.html")
        self.assertEqual(site.visits, [])

    def test_links_open_in_the_browser(self):
        opened = self.home / "opened"
        browser = self.program("browser", f'echo "$1" >>{opened}\n')
        self.write(".local/share/applications/browser.desktop",
                   f"[Desktop Entry]\nType=Application\nName=Browser\nExec={browser} %u\n"
                   "MimeType=x-scheme-handler/tel;\n")  # As on some desktops, "https" is missing here.
        self.write(".config/mimeapps.list", "[Default Applications]\nx-scheme-handler/https=browser.desktop\n")
        self.window.run("""
            for (const address of ["file:///etc/passwd", "https://korvel.example/help", "tel:110"]) {
              const link = document.createElement("a");
              Object.assign(link, { href: address, target: "_blank", textContent: address });
              link.className = "test-" + link.protocol.slice(0, -1);
              document.body.prepend(link);
            }""")
        self.window.click(".test-file")
        self.window.click(".test-https")
        self.eventually(lambda: opened.exists() and opened.read_text())
        self.assertEqual(opened.read_text(), "https://korvel.example/help\n")
        self.window.click(".test-tel")
        self.eventually(lambda: opened.read_text().endswith("tel:110\n"))

    def test_the_page_comes_back_after_a_crash_and_a_restart(self):
        self.window.run("localStorage.setItem('lang', 'zh')")
        self.expect_new_page(lambda page: os.kill(page, signal.SIGKILL))
        self.expect_new_page(lambda _: self.restart())
        self.assertEqual(self.window.run("return localStorage.getItem('lang')"), "zh")

    def restart(self):
        # The restart may end the page before WebDriver has the script's result. Ignore that error.
        with contextlib.suppress(Refused):
            self.window.run("setTimeout(() => __shell.invoke('plugin:process|restart'))")

    def expect_new_page(self, end):
        page = self.window.page_process()
        end(page)
        self.eventually(lambda: self.window.page_process() not in (None, page))
        self.window.attach()
        self.assertEqual(self.window.call("plugin:app|version"), "0.41.50")

    def test_started_at_login_it_works_without_a_window(self):
        entry = self.write(".config/autostart/com.brellan.desktop.desktop", 'Exec="/before/korvel" --autostart\n')
        window = self.start("--autostart")
        self.assertFalse(window.call("plugin:window|is_visible"))
        self.eventually(lambda: window.run("return document.querySelector('h1') !== null"))
        self.assertNotIn("/before/", entry.read_text())

    def test_the_pet_stands_on_the_desktop_without_a_background(self):
        def colour(x, y):
            picture = self.home / "screen.png"
            self.window.picture(picture)
            return subprocess.run(["convert", picture, "-crop", f"1x1+{x}+{y}", "-depth", "8", "rgb:-"],
                                  capture_output=True, check=True).stdout

        desktop = colour(0, 0)
        self.window.call("set_desktop_pet_enabled", enabled=True)
        self.eventually(lambda: colour(1196, 800) != desktop)
        self.assertEqual(colour(1142, 734), desktop)


class Tray(DesktopTest, WindowTest):
    def test_its_menu_brings_the_window_back(self):
        watcher = self.mock_object("org.kde.StatusNotifierWatcher", "/StatusNotifierWatcher")
        watcher.AddMethod("org.kde.StatusNotifierWatcher", "RegisterStatusNotifierItem", "s", "", "")
        self.window.close()
        self.eventually(lambda: not self.window.call("plugin:window|is_visible"))

        [(_, [path])] = self.eventually(lambda: watcher.GetMethodCalls("RegisterStatusNotifierItem"))
        bus = self.get_dbus()
        names = bus.get_object("org.freedesktop.DBus", "/org/freedesktop/DBus")

        def title_of(name):
            # Only one of the program's D-Bus connections has the tray icon. The others may never answer.
            with contextlib.suppress(dbus.DBusException):
                if name.startswith(":") and names.GetConnectionUnixProcessID(name) == self.window.process.pid:
                    return bus.get_object(name, path, introspect=False).Get(
                        "org.kde.StatusNotifierItem", "Title", dbus_interface=dbus.PROPERTIES_IFACE, timeout=5)

        owner, title = self.eventually(lambda: next(
            ((name, title) for name in bus.list_names() if (title := title_of(name))), None))
        self.assertEqual(title, "Korvel · 服务未开启")

        menu = dbus.Interface(bus.get_object(owner, path + "/Menu"), "com.canonical.dbusmenu")
        _, (_, _, items) = menu.GetLayout(0, -1, ["label"])
        show = next(number for number, properties, _ in items if properties.get("label") == "打开 Korvel")
        menu.Event(show, "clicked", "", dbus.UInt32(0))
        self.eventually(lambda: self.window.call("plugin:window|is_visible"))


if __name__ == "__main__":
    unittest.main()
