"""Codex's own programs: the desktop application and the command-line tool."""

import os
import pathlib
import plistlib
import shutil
import signal
import subprocess
import unittest

from codex import program
from korvel import KorvelTest, Refused


class WithApp(KorvelTest):
    def install(self, name="ChatGPT.app", identifier="com.openai.codex", program=True):
        """Installs an application bundle. When started, its program only waits."""
        bundle = self.home / "Applications" / name
        resources = bundle / "Contents/Resources"
        resources.mkdir(parents=True)
        if program:
            shutil.copy("/bin/dash", resources / "codex")
        (bundle / "Contents/Info.plist").write_bytes(plistlib.dumps({
            "CFBundleIdentifier": identifier, "CFBundleName": "ChatGPT",
            "CFBundleShortVersionString": "1.2026.300", "CFBundleVersion": "4711"}))
        return bundle


class CodexApp(WithApp):
    def start(self, program):
        process = subprocess.Popen([program, "-c", f"read x < {self.home}/never", "x", "app-server"])
        self.addCleanup(process.wait)
        self.addCleanup(process.kill)
        return process

    def test_reports_what_is_installed(self):
        self.install("Codex.app", identifier="com.example.other")
        status = self.korvel.call("detect_codex_app")
        self.assertEqual((status["installed"], status["path"], status["supported"]), (False, None, False))
        with self.assertRaisesRegex(Refused, "^未找到电脑上的 ChatGPT 应用$"):
            self.korvel.call("open_codex_app")

        bundle = self.install()
        self.assertEqual(self.korvel.call("detect_codex_app"), {
            "supported": False, "installed": True, "path": str(bundle), "displayName": "ChatGPT",
            "storeAvailable": False, "version": "1.2026.300", "build": "4711"})
        self.assertFalse(self.korvel.call("codex_app_running"))
        update = self.korvel.call("check_codex_app_update")
        self.assertEqual((update["installedBuild"], update["updateAvailable"]), ("4711", False))
        with self.assertRaisesRegex(Refused, "^调用 open 失败: "):
            self.korvel.call("open_codex_app")

    def test_restarting_ends_only_the_application_and_waits_until_it_runs_again(self):
        bundle = self.install()
        os.mkfifo(self.home / "never")
        other = self.start("/bin/dash")
        old = self.start(bundle / "Contents/Resources/codex")
        self.assertEqual(self.korvel.call("codex_app_model_runtime"), {"installed": True, "appServers": [old.pid]})
        self.program("open", f'setsid "$1/Contents/Resources/codex" -c "read x < {self.home}/never" x app-server &')
        self.assertEqual(self.korvel.call("restart_codex_app"), {
            "killed": True, "reconnected": True, "detail": "已重新打开电脑上的 ChatGPT。"})
        [new] = self.korvel.call("codex_app_model_runtime")["appServers"]
        os.kill(new, signal.SIGTERM)
        self.assertNotEqual(new, old.pid)
        self.assertEqual(old.wait(), -signal.SIGTERM)
        self.assertIsNone(other.poll())


class Candidates(WithApp):
    def candidates(self):
        return self.korvel.call("list_codex_spawn_candidates")

    def test_the_users_choice_comes_first(self):
        self.environment["PATH"] = str(self.programs)
        self.assertEqual(self.candidates(), {"paths": [], "officialAppInstalled": False, "remedy": "install_cli"})
        bundle = self.install(program=False)
        self.assertEqual(self.candidates(), {"paths": [], "officialAppInstalled": True, "remedy": "open_official_app"})

        inside = shutil.copy("/bin/dash", bundle / "Contents/Resources/codex")
        tool = self.program("codex", "echo codex-cli 0.177.3")
        self.assertEqual(self.candidates()["paths"], [str(inside), str(tool)])
        self.korvel.call("set_codex_host", host="cli")
        self.assertEqual(self.candidates()["paths"], [str(tool), str(inside)])
        self.assertEqual(self.korvel.call("codex_cli_status"),
                         {"installed": True, "version": "0.177.3", "path": str(tool)})
        environment = self.korvel.call("client_profile_env")
        self.assertEqual([environment[key] for key in ("os", "codexVersion", "proxyMode", "codexAppExecutable")],
                         ["linux", "0.177.3", "none", str(inside)])


class CommandLineTool(KorvelTest):
    def version(self):
        return self.korvel.call("codex_cli_status")["version"], self.korvel.call("client_profile_env")["codexVersion"]

    def test_finds_codex_installed_by_version_managers(self):
        self.environment["PATH"] = str(self.programs)
        codex = self.programs / "codex"
        # With nvm, programs that no shell has started don't find "node" in their PATH. Codex must work nevertheless.
        codex.symlink_to(pathlib.Path(program()).parents[4] / "codex/bin/codex.js")
        self.assertEqual(self.version(), ("0.177.3", "0.177.3"))
        self.assertTrue(self.korvel.call("scan_codex_archives")["env"]["ready"])

        # Volta has one program for all tools. It looks at the name by which it was started.
        codex.unlink()
        codex.symlink_to(self.program("shim", '[ "${0##*/}" = codex ] && echo codex-cli 0.200.0'))
        self.assertEqual(self.version(), ("0.200.0", "0.200.0"))

    def test_installs_codex_with_its_official_script(self):
        self.environment["PATH"] = f"{self.programs}:/usr/bin:/bin"
        self.launch_prefix = ("/bin/sh", "-c", 'umask 0; exec "$0"')
        self.program("curl", 'while [ "$1" != -o ]; do shift; done; cp "$HOME/install.sh" "$2"')
        self.write("install.sh", "echo '==> Downloading Codex'\n"
                                 "printf '\\033[32mwarning\\033[0m\\n' >&2\n"
                                 'test "$CODEX_NON_INTERACTIVE" = 1 || exit 1\n'
                                 'test -x "$(command -v curl)" || exit 1\n'
                                 "while [ -d ~ ]; do sleep 0.2; done &\n"  # A process that stays in the background.
                                 "mkdir -p ~/.local/bin && touch ~/.local/bin/codex\n")
        self.korvel.call("install_dev_tool", tool="codexCli")
        self.assertEqual([(event["stage"], event["step"]) for event in self.korvel.events("dev-tool-install")],
                         [("download", None), ("install", None), ("install", "Downloading Codex"), ("done", None)])
        lines = [line for event in self.korvel.events("dev-tool-install-log") for line in event["lines"]]
        self.assertEqual(lines, ["==> Downloading Codex", "warning"])
        self.assertFalse((self.home / ".local/bin").stat().st_mode & 0o002)

        (self.home / ".local/bin/codex").unlink()
        self.write("install.sh", "exit 0\n")
        with self.assertRaisesRegex(Refused, "官方指引"):
            self.korvel.call("install_dev_tool", tool="codexCli")

        # When the user quits, the installer releases its lock. Otherwise, the next one would have to wait.
        self.write("install.sh", "exec 9> ~/lock && flock 9 && echo locked\n"
                                 "while [ -d ~ ]; do sleep 0.2; done\n")
        self.korvel.start("install_dev_tool", tool="codexCli")
        self.korvel.wait_for("dev-tool-install-log", lambda log: log["lines"] == ["locked"])
        self.korvel.start("plugin:process|exit", code=0)
        self.stop_korvel()
        subprocess.run(["flock", "--nonblock", self.home / "lock", "true"], check=True)

        (self.programs / "curl").unlink()
        self.environment["PATH"] = str(self.programs)
        with self.assertRaisesRegex(Refused, "请先安装 curl"):
            self.korvel.call("install_dev_tool", tool="codexCli")

    def test_opens_in_a_terminal_in_the_chosen_folder(self):
        project = self.home / "it's a $HOME project"
        project.mkdir()
        self.program("codex", f'echo "$PWD" "$CODEX_HOME" "$NO_PROXY" > {self.home}/seen')
        self.environment |= {"SHELL": "/bin/true", "no_proxy": "corp"}
        with self.assertRaisesRegex(Refused, "^directory_unavailable$"):
            self.korvel.call("open_codex_cli", terminal="xterm", directory=str(self.home / "gone"))
        with self.assertRaisesRegex(Refused, "^terminal_missing$"):
            self.korvel.call("open_codex_cli", terminal="kitty", directory=str(project))

        self.program("kitty", 'exec "$1"')
        self.assertIn({"id": "kitty", "name": "kitty", "kind": "terminal"}, self.korvel.call("list_terminal_apps"))
        self.korvel.call("open_codex_cli", terminal="kitty", directory=str(project))
        self.assertEqual((self.home / "seen").read_text(), f"{project} {self.codex_home} corp,127.0.0.1,localhost\n")
        self.assertEqual(list((self.cache / "terminal").iterdir()), [])

        self.program("kitty", "exit 1")
        with self.assertRaisesRegex(Refused, "^未能打开终端$"):
            self.korvel.call("open_codex_cli", terminal="kitty", directory=str(project))

    def test_summarizes_codexs_own_diagnosis(self):
        self.program("codex", """echo '{"schemaVersion": 1, "codexVersion": "0.177.3", "overallStatus": "fail",
            "checks": {"auth": {"id": "auth", "status": "fail", "summary": "not signed in"}}}'; exit 1""")
        self.assertEqual(self.korvel.call("codex_doctor_summary"), {
            "source": "cli", "codexVersion": "0.177.3", "schemaVersion": 1, "lines": ["auth: fail not signed in"]})


if __name__ == "__main__":
    unittest.main()
