"""Opens Codex in the terminal of Visual Studio Code, with the extension that Korvel installs there."""

import json
import pathlib
import shutil
import subprocess
import time
import unittest
import uuid
import zipfile

from korvel import KorvelTest, Refused

window = pathlib.Path(__file__).parent / "support/editor.js"


class VscodeBridge(KorvelTest):
    def setUp(self):
        super().setUp()
        self.project = self.home / "it's a $(touch x) project"
        self.project.mkdir()
        self.requests = self.home / ".korvel/vscode-launch"
        self.program("codex", f'echo "$PWD" "$CODEX_HOME" "$NO_PROXY" "$#" >> {self.home}/seen')
        self.program("code", f"""cd {self.home} || exit
            case $1 in
            --list-extensions) cat installed 2>/dev/null; exit 0 ;;
            --install-extension) cp "$2" korvel.vsix && cat next > installed ;;
            *) echo "$1" > opened; exit 1 ;;
            esac""")

    def open_window(self, folder, *trust):
        editor = subprocess.Popen([shutil.which("node"), window, self.home / "extension/extension.js", folder, *trust],
                                  env=self.environment, stdout=subprocess.PIPE)
        self.addCleanup(editor.stdout.close)
        self.addCleanup(editor.wait)
        self.addCleanup(editor.kill)
        self.assertEqual(editor.stdout.readline(), b"active\n")

    def open_codex(self):
        return self.korvel.call("open_codex_cli", terminal="vscode", directory=str(self.project))

    def request(self, **changes):
        """Writes a request for the extension, as Korvel does."""
        name = str(uuid.uuid4())
        request = {"id": name, "directory": str(self.project), "executable": str(self.programs / "codex"),
                   "createdAtMs": int(time.time() * 1000), **changes}
        return self.write(f".korvel/vscode-launch/{name}.json", json.dumps(request))

    def install(self):
        self.write("next", "other.extension@2.0.0\nkorvel.codex-launcher@1.0.1\n")
        self.assertEqual(self.korvel.call("install_vscode_bridge", editor="vscode"),
                         {"ready": True, "installedVersion": "1.0.1"})
        with zipfile.ZipFile(self.home / "korvel.vsix") as package:
            self.assertIsNone(package.testzip())
            package.extractall(self.home)

    def test_the_extension_is_installed_and_checked_afterwards(self):
        self.assertIn({"id": "vscode", "name": "Visual Studio Code", "kind": "vscode"},
                      self.korvel.call("list_terminal_apps"))
        with self.assertRaisesRegex(Refused, "^vscode_bridge_required$"):
            self.open_codex()
        self.write("next", "korvel.codex-launcher@0.9.0\n")
        with self.assertRaisesRegex(Refused, "^vscode_install_unverified$"):
            self.korvel.call("install_vscode_bridge", editor="vscode")
        self.assertEqual(self.korvel.call("vscode_bridge_status", editor="vscode"),
                         {"ready": False, "installedVersion": "0.9.0"})
        self.install()

        self.program("code", "echo 'no space left' >&2; exit 1")
        with self.assertRaisesRegex(Refused, "^no space left$"):
            self.korvel.call("install_vscode_bridge", editor="vscode")
        (self.programs / "code").unlink()
        with self.assertRaisesRegex(Refused, "^vscode_missing$"):
            self.open_codex()

    def test_codex_opens_in_the_window_that_shows_the_folder(self):
        self.install()
        with self.assertRaisesRegex(Refused, "^vscode_launch_unconfirmed$"):
            self.open_codex()
        self.assertEqual((self.home / "opened").read_text(), f"{self.project}\n")
        self.assertEqual(list(self.requests.iterdir()), [])

        self.program("code", f"cat {self.home}/installed")
        old = self.request(createdAtMs=int(time.time() * 1000) - 61_000)
        self.open_window(self.home)
        self.open_window(self.project)
        self.open_window(self.project)
        self.open_codex()
        self.open_codex()
        seen = self.home / "seen"
        line = f"{self.project} {self.codex_home} 127.0.0.1,localhost 0\n"
        self.eventually(lambda: seen.exists() and len(seen.read_text()) >= 2 * len(line))
        self.assertEqual(seen.read_text(), 2 * line)
        self.assertEqual(list(self.requests.iterdir()), [old])

    def test_nothing_runs_in_a_folder_that_the_user_does_not_trust(self):
        self.install()
        self.program("code", f"cat {self.home}/installed")
        self.open_window(self.project, "untrusted")
        with self.assertRaisesRegex(Refused, "^vscode_workspace_untrusted$"):
            self.open_codex()
        self.assertFalse((self.home / "seen").exists())


if __name__ == "__main__":
    unittest.main()
