"""Drives the real window on a virtual screen, with WebKit's own WebDriver.

    class Links(WindowTest):
        def test_something(self):
            self.window.click("button")
            self.assertEqual(self.window.text("h1"), "…")
            self.window.call("plugin:app|version")
"""

import contextlib
import ctypes
import http.client
import json
import os
import pathlib
import re
import signal
import socket
import subprocess
import time

from korvel import KorvelTest, Refused, patience
from service import ServiceTest

program = os.environ.get("KORVEL", pathlib.Path(__file__).parents[2] / "build/korvel")

# WebDriver passes an element of the page to a script as an object with this key.
element_reference = "element-6066-11e4-a52e-4f735466cecf"


def hold_port():
    """Returns a socket that reserves a port. No other program gets the port by chance, but one that is told its number
    can listen there."""
    holder = socket.socket()
    holder.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    holder.bind(("127.0.0.1", 0))
    return holder


class Window:
    session = None

    def __init__(self, environment, *arguments):
        self.screen = subprocess.Popen(["Xvfb", "-displayfd", "1", "-screen", "0", "1280x900x24", "-nolisten", "tcp"],
                                       stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        self.display = ":" + self.screen.stdout.readline().strip()
        self.holders = hold_port(), hold_port()
        inspector_port, self.driver_port = (holder.getsockname()[1] for holder in self.holders)
        inspector = f"127.0.0.1:{inspector_port}"
        # Without a graphics card, WebKit starts faster if it copies images instead of sharing them between processes.
        # Korvel makes WebKit do that if this variable is set.
        self.environment = {"WEBKIT_DISABLE_DMABUF_RENDERER": "1"} | environment | {
            "DISPLAY": self.display, "WEBKIT_INSPECTOR_SERVER": inspector}
        self.arguments = [program, "--automation", *arguments]
        self.started = time.time()
        self.process = subprocess.Popen(self.arguments, env=self.environment)
        self.driver = subprocess.Popen(["WebKitWebDriver", f"--port={self.driver_port}", f"--target={inspector}"],
                                       stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        try:
            self.attach()
        except Exception:
            self.quit()
            raise

    def attach(self):
        """Starts a WebDriver session with the page. Call it again after the page has crashed."""
        if self.session:
            # End the session with the old page first. Only then does WebDriver notice that the page is gone.
            with contextlib.suppress(Refused):
                self._in_session("DELETE", "")
        end = time.monotonic() + patience
        while True:
            try:
                limits = {"script": patience * 1000}
                self.session = self._ask("POST", "/session", {"capabilities": {"alwaysMatch": {"timeouts": limits}}})["sessionId"]
                return
            except (OSError, Refused):
                if time.monotonic() > end or self.process.poll() is not None:
                    raise
                time.sleep(0.05)

    # ---- The page

    def run(self, script, *arguments):
        """Runs a script in the page and returns its result. The script is the body of an async function. Raises
        Refused."""
        body = ("const done = arguments[arguments.length - 1];"
                f"(async (...given) => {{ {script} }})(...arguments)"
                ".then((value) => done({ value }), (error) => done({ error: String(error) }))")
        answer = self._in_session("POST", "/execute/async", {"script": body, "args": arguments})
        if "error" in answer:
            raise Refused(answer["error"])
        return answer.get("value")

    def call(self, command, **arguments):
        """Calls a command as the page does."""
        return self.run("return await __shell.invoke(...given)", command, arguments)

    def click(self, selector):
        def once():
            element = self._find(selector)
            self.run("""
                window.missed = true;
                given[0].addEventListener("click", () => delete window.missed, { once: true, capture: true });""",
                     {element_reference: element})
            self._in_session("POST", f"/element/{element}/click", {})
            if self.run("return window.missed"):
                raise Refused(f"{selector} has moved from under the pointer")

        # Try again, because the element may be outside of the window while the window still grows.
        try:
            self._once_possible(once)
        except Refused as refusal:
            raise Refused(f"{refusal}\nThe page shows: {self.text('body')}") from None

    def press(self, text):
        """Clicks the button with that text, once it can be clicked."""
        self.click(f"//button[not(@disabled or @aria-disabled)][normalize-space()='{text}']")

    def type(self, selector, text):
        self._once_possible(lambda: self._in_session("POST", f"/element/{self._find(selector)}/value", {"text": text}))

    def text(self, selector):
        # WebDriver's own command for reading a text leaves out elements that are still fading in.
        return self._once_possible(
            lambda: self.run("return given[0].innerText", {element_reference: self._find(selector)}))

    def picture(self, path):
        """Writes a picture of the screen into a PNG file. The driver's own command hangs once the window was
        resized."""
        subprocess.run(["import", "-display", self.display, "-window", "root", path], check=True)

    def page_process(self):
        """Returns the id of the process that runs the page."""
        children = subprocess.run(["ps", "-o", "pid=,stat=,comm=", "--ppid", str(self.process.pid)],
                                  capture_output=True, text=True).stdout
        for pid, state, name in (line.split() for line in children.splitlines()):
            if name.startswith("WebKitWeb") and state[0] != "Z":
                return int(pid)

    # ---- The user

    def start_again(self):
        """Starts the program a second time. Returns the exit status of the second process."""
        return subprocess.run(self.arguments, env=self.environment, timeout=patience).returncode

    def close(self, title="Korvel"):
        """Presses the window's close button."""
        send_close_request(self.display, int(self._frame(title), 16))

    def property(self, name):
        """Returns an X11 property of the window, as the desktop sees it."""
        return subprocess.run(["xprop", "-display", self.display, "-id", self._frame("Korvel"), name],
                              capture_output=True, text=True, check=True).stdout

    def _frame(self, title):
        tree = subprocess.run(["xwininfo", "-root", "-tree", "-display", self.display],
                              capture_output=True, text=True, check=True).stdout
        found = re.findall(rf'(0x\w+) "{title}":.* (\d+)x', tree)
        return max(found, key=lambda match: int(match[1]))[0]

    def quit(self):
        """Ends the program as the desktop does at logout. Returns its exit status."""
        try:
            self.process.send_signal(signal.SIGTERM)
            return self.process.wait(patience)
        except subprocess.TimeoutExpired:
            self.process.kill()
            raise
        finally:
            for process in (self.driver, self.process, self.screen):
                process.terminate()
                process.wait()
            self.screen.stdout.close()
            for holder in self.holders:
                holder.close()

    def _find(self, selector):
        """Waits until the page has the element, and returns its id. A selector that begins with "//" is an XPath."""
        using = "xpath" if selector.startswith("//") else "css selector"
        found = self._once_possible(lambda: self._in_session("POST", "/element", {"using": using, "value": selector}))
        return next(iter(found.values()))

    @staticmethod
    def _once_possible(step):
        end = time.monotonic() + patience
        while True:
            try:
                return step()
            except Refused:
                if time.monotonic() > end:
                    raise
                time.sleep(0.05)

    def _in_session(self, method, path, body=None):
        return self._ask(method, f"/session/{self.session}{path}", body)

    def _ask(self, method, path, body=None):
        connection = http.client.HTTPConnection("127.0.0.1", self.driver_port, timeout=patience)
        try:
            connection.request(method, path, None if body is None else json.dumps(body))
            response = connection.getresponse()
            value = json.load(response)["value"]
        finally:
            connection.close()
        if response.status != 200:
            raise Refused(f"{value['error']}: {value['message']}")
        return value


class ClientMessage(ctypes.Structure):
    _fields_ = [("type", ctypes.c_int), ("serial", ctypes.c_ulong), ("send_event", ctypes.c_int),
                ("display", ctypes.c_void_p), ("window", ctypes.c_ulong), ("message_type", ctypes.c_ulong),
                ("format", ctypes.c_int), ("data", ctypes.c_long * 5), ("padding", ctypes.c_long * 24)]


def send_close_request(display_name, window):
    """Sends the message that a window manager sends when the user presses the close button."""
    x11 = ctypes.CDLL("libX11.so.6")
    x11.XOpenDisplay.restype = ctypes.c_void_p
    display = ctypes.c_void_p(x11.XOpenDisplay(display_name.encode()))
    protocols, delete = (x11.XInternAtom(display, name, 0) for name in (b"WM_PROTOCOLS", b"WM_DELETE_WINDOW"))
    message = ClientMessage(type=33, window=window, message_type=protocols, format=32)
    message.data[0] = delete
    x11.XSendEvent(display, ctypes.c_ulong(window), 0, ctypes.c_long(0), ctypes.byref(message))
    x11.XCloseDisplay(display)


class WindowTest(KorvelTest):
    _window = None

    @property
    def window(self):
        """The program's window, started and shown when a test first needs it."""
        if not self._window:
            self.start()
            self.eventually(lambda: self._window.call("plugin:window|is_visible"))
        return self._window

    def start(self, *arguments):
        """Starts the program with these arguments."""
        self._window = Window(self.environment, *arguments)
        self.addCleanup(self._quit)
        return self._window

    def pass_setup(self):
        """Skips the installation of Codex, which the first start offers."""
        self.window.press("跳过，直接登录")
        self.window.click("dialog [type=submit]")

    def quit(self):
        """Ends the program and returns its exit status."""
        window, self._window = self._window, None
        return window.quit()

    def _quit(self):
        if self._window:
            self.quit()


class ServiceWindowTest(ServiceTest, WindowTest):
    """The window together with the stand-in for the outside services."""

    def setUp(self):
        super().setUp()
        route = {"id": "here", "name": "本机", "baseUrl": self.service.address + "/v1", "primary": True}
        catalog = {"schemaVersion": 1, "version": "1", "routes": [route]}
        self.write(f"{self.data}.dev/relay-routes.dev.json", json.dumps(catalog))

    def sign_in(self):
        """Signs in at the first start."""
        self.pass_setup()
        self.window.type("input", "13800138000")
        self.window.press("获取验证码")
        self.window.press("登录")
        self.wait_for("服务已开启")

    def wait_for(self, text):
        """Waits until the page shows the text, even if only for a moment."""
        look = """
            for (let looks = 0; looks < 100; looks++) {
              if (document.body.innerText.includes(given[0])) return true;
              await new Promise((resolve) => setTimeout(resolve, 50));
            }"""
        self.eventually(lambda: self.window.run(look, text), self.shown)

    def shown(self):
        """Returns the page's text, and the errors that the page has reported."""
        reports = [request.body for request in self.service.requests("/api/log/client")]
        return "\n".join([self.window.text("body"), *reports])
