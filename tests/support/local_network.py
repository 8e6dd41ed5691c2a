"""Gives a test the private network address at which phones reach the computer. A test machine may have none.

    if __name__ == "__main__":
        local_network.enter()
        unittest.main()
"""

import os
import subprocess
import sys

address = "10.9.8.7"


def enter():
    """Starts the test once more, in a network namespace that has such an address."""
    if os.environ.get("KORVEL_TEST_NETWORK"):
        subprocess.run(["ip", "link", "set", "lo", "up"], check=True)
        subprocess.run(["ip", "addr", "add", f"{address}/32", "dev", "lo"], check=True)
        return
    os.environ["KORVEL_TEST_NETWORK"] = "1"
    alone = "-n" if os.geteuid() == 0 else "-rn"
    os.execvp("unshare", ["unshare", alone, sys.executable, *sys.argv])
