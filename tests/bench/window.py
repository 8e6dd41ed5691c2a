"""Measures the real window: its start compared with an empty one, commands from the page, and memory when idle."""

import contextlib
import mmap
import os
import pathlib
import statistics
import subprocess
import sys
import tempfile
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
from window import Window, program  # noqa: E402


def memory_mb(process):
    """Returns the memory of the process and its children. Shared pages are divided among the processes that share
    them."""
    children = subprocess.run(["pgrep", "-P", str(process)], capture_output=True, text=True).stdout.split()
    own = next(line for line in open(f"/proc/{process}/smaps_rollup") if line.startswith("Pss:"))
    return int(own.split()[1]) / 1024 + sum(memory_mb(int(child)) for child in children)


def print_row(what, value, unit):
    print(f"{what:<60} {value:>10.1f} {unit}")


@contextlib.contextmanager
def screen():
    """Starts a virtual screen. Gives the name of its display, and its picture, which changes with the screen."""
    with tempfile.TemporaryDirectory() as folder:
        server = subprocess.Popen(["Xvfb", "-displayfd", "1", "-screen", "0", "1280x900x24", "-fbdir", folder],
                                  stdout=subprocess.PIPE, text=True)
        display = ":" + server.stdout.readline().strip()
        with open(f"{folder}/Xvfb_screen0", "rb") as file, mmap.mmap(file.fileno(), 0, prot=mmap.PROT_READ) as picture:
            yield display, picture
        server.terminate()
        server.wait()


def measure_start(command, environment):
    """Returns the milliseconds until the screen shows text, and the memory in MB two seconds later."""
    with screen() as (display, picture):
        start = time.monotonic()
        started = subprocess.Popen(command, env=environment | {"DISPLAY": display}, stdout=subprocess.DEVNULL)
        # Wait until the window shows text. An empty window has two colours, while text has many shades of grey.
        while len(set(memoryview(picture[-4 * 1280 * 900:]).cast("I"))) < 8:
            time.sleep(0.002)
        shown = (time.monotonic() - start) * 1000
        time.sleep(2)
        memory = memory_mb(started.pid)
        started.terminate()
        started.wait()
    return shown, memory


def main():
    # Hide what the measured programs print to standard error.
    os.dup2(os.open(os.devnull, os.O_WRONLY), 2)
    own, empty = [], []
    with tempfile.TemporaryDirectory() as home:
        environment = os.environ | {"HOME": home, "CODEX_HOME": home + "/.codex", "KORVEL_ROUTE_STATE_DEV": "1",
                                    "DBUS_SESSION_BUS_ADDRESS": "disabled:"}
        for _ in range(5):
            own.append(measure_start([program], environment))
            empty.append(measure_start(["./empty-window"], environment))
        window = Window(environment)
        commands = window.run("""
            const start = performance.now();
            for (let call = 0; call < 10000; ++call) await __shell.invoke("network_route_is_dev", {});
            return performance.now() - start;""")
        window.quit()
    print_row("window: start to the first page", statistics.median(shown for shown, _ in own), "ms")
    print_row("the same, an empty WebKitGTK window", statistics.median(shown for shown, _ in empty), "ms")
    print_row("window: one command from the page, 10,000 in a row", commands / 10_000, "ms")
    print_row("window: memory when idle, all processes", statistics.median(held for _, held in own), "MB")
    print_row("the same, an empty WebKitGTK window", statistics.median(held for _, held in empty), "MB")


main()
