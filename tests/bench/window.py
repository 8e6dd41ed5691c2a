"""Measures the real window: its start beside an empty one, commands from the page, memory when idle."""

import os
import pathlib
import statistics
import subprocess
import sys
import tempfile
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "support"))
from window import Window  # noqa: E402


def memory_mb(process):
    """What the process and its children hold, shared pages divided among those who share them."""
    children = subprocess.run(["pgrep", "-P", str(process)], capture_output=True, text=True).stdout.split()
    own = next(line for line in open(f"/proc/{process}/smaps_rollup") if line.startswith("Pss:"))
    return int(own.split()[1]) / 1024 + sum(memory_mb(int(child)) for child in children)


def print_row(what, value, unit):
    print(f"{what:<60} {value:>10.1f} {unit}")


def empty_window(display):
    start = time.time()
    program = subprocess.Popen(["./empty-window"], env=os.environ | {"DISPLAY": display, "WEBKIT_DISABLE_DMABUF_RENDERER": "1"},
                               stdout=subprocess.PIPE, text=True)
    shown = int(program.stdout.readline()) - start * 1000
    time.sleep(1)
    memory = memory_mb(program.pid)
    program.terminate()
    program.wait()
    return shown, memory


def main():
    # Only the numbers: the programs' own lines are of no use here.
    os.dup2(os.open(os.devnull, os.O_WRONLY), 2)
    starts, empty = [], []
    for _ in range(3):
        with tempfile.TemporaryDirectory() as home:
            environment = os.environ | {"HOME": home, "CODEX_HOME": home + "/.codex", "KORVEL_ROUTE_STATE_DEV": "1",
                                        "DBUS_SESSION_BUS_ADDRESS": "disabled:"}
            window = Window(environment)
            starts.append(window.run("""
                for (;;) {
                    const [paint] = performance.getEntriesByName("first-contentful-paint");
                    if (paint) return performance.timeOrigin + paint.startTime;
                    await new Promise((resolve) => setTimeout(resolve, 20));
                }""") - window.started * 1000)
            empty.append(empty_window(window.display))
            commands = window.run("""
                const start = performance.now();
                for (let call = 0; call < 10000; ++call) await __shell.invoke("network_route_is_dev", {});
                return performance.now() - start;""")
            time.sleep(2)
            memory = memory_mb(window.process.pid)
            window.quit()
    print_row("window: start to the first shown page", statistics.median(starts), "ms")
    print_row("the same, an empty WebKitGTK window", statistics.median(shown for shown, _ in empty), "ms")
    print_row("window: one command from the page, 10,000 in a row", commands / 10_000, "ms")
    print_row("window: memory when idle, all processes", memory, "MB")
    print_row("the same, an empty WebKitGTK window", statistics.median(held for _, held in empty), "MB")


main()
