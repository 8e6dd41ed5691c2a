import http.client
import json
import os
import shutil
import socket
import subprocess
import threading
import tomllib
import unittest

from codex import program
from korvel import KorvelTest, Refused, another_user, patience
from service import ServiceTest
from window import ServiceWindowTest, program as korvel_program

OUTCOME_UNKNOWN = "操作结果未确认，请检查 Desktop 状态，勿自动重试。"


class DesktopCliTest(KorvelTest):
    def setUp(self):
        super().setUp()
        self.endpoint_file = self.data / "cli-endpoint.json"
        self.launcher = self.home / ".local/bin/korvel"
        self.environment["HTTPS_PROXY"] = "http://127.0.0.1:9"

    def enable(self):
        return self.korvel.call("set_desktop_cli_enabled", enabled=True)

    def sh(self, line, **variables):
        """Runs a command line in a new shell. Returns its exit status, output and errors."""
        # Nothing listens at this proxy. So if a request to this computer used it by mistake, the request would fail.
        environment = self.environment | {"PATH": f"{self.launcher.parent}:{self.environment['PATH']}",
                                          "http_proxy": "http://127.0.0.1:9"} | variables
        done = subprocess.run(["/bin/sh", "-c", line], env=environment, cwd=self.home, stdin=subprocess.DEVNULL,
                              capture_output=True, text=True, timeout=patience)
        return done.returncode, done.stdout, done.stderr

    def ask(self, line):
        status, output, errors = self.sh(f"korvel desktop {line}")
        self.assertEqual((status, errors), (0, ""))
        return json.loads(output)

    def refused(self, line, **variables):
        status, output, errors = self.sh(f"korvel {line}", **variables)
        self.assertEqual((status, output), (1, ""))
        return errors.removesuffix("\n")

    def rpc(self, method="desktop.status", body=None, verb="POST", path="/rpc", **headers):
        """Sends a request without the command-line client. Headers that are None are left out. Returns status and
        response."""
        endpoint = json.loads(self.endpoint_file.read_text())
        given = {"host": f"127.0.0.1:{endpoint['port']}", "authorization": f"Bearer {endpoint['token']}",
                 "content-type": "application/json"} | {name.replace("_", "-"): value for name, value in headers.items()}
        connection = http.client.HTTPConnection("127.0.0.1", endpoint["port"], timeout=130)
        try:
            body = json.dumps({"method": method}) if body is None else body
            connection.putrequest(verb, path, skip_host=True, skip_accept_encoding=True)
            for name, value in (given | {"content-length": str(len(body))}).items():
                if value is not None:
                    connection.putheader(name, value)
            connection.endheaders(body.encode())
            answer = connection.getresponse()
            text = answer.read().decode()
            return answer.status, json.loads(text) if text.startswith("{") else None
        finally:
            connection.close()

    def log(self):
        return [(entry["method"], entry["status"]) for entry in self.korvel.call("desktop_cli_status")["logs"]]


class Access(DesktopCliTest):
    def test_the_launcher_answers_until_access_is_off(self):
        status = self.enable()
        self.assertEqual((status["enabled"], status["installed"], status["cliPath"]), (True, True, str(self.launcher)))
        self.assertEqual((self.endpoint_file.stat().st_mode & 0o777, self.launcher.stat().st_mode & 0o777), (0o600, 0o755))
        status, usage, errors = self.sh("korvel --help")
        self.assertEqual((status, len(usage.splitlines()), errors), (0, 13, ""))
        self.assertEqual(self.sh("korvel --help >/dev/full")[0], 1)
        self.assertEqual(self.ask("status --json")["version"], "0.41.50")
        self.assertEqual(self.ask("logs"), {"operations": [], "tasks": []})
        self.assertIn("korvel --help", self.refused("desktop statu"))
        self.assertEqual(self.refused("start"), "请选择 codex 或 desktop 命令。")
        self.assertIn("请先登录 Desktop", self.refused("desktop service start"))
        self.assertIn("请先在 Korvel Desktop 中开启中转服务", self.refused("codex"))
        self.assertEqual(self.log(), [("codex.resolve", "failed")])

        # After a restart, Korvel refuses the former access token.
        old = self.endpoint_file.read_text()
        self.stop_korvel()
        self.assertFalse(self.endpoint_file.exists())
        self.assertIn("请先启动 Korvel Desktop", self.refused("desktop status"))
        self.assertTrue(self.korvel.call("desktop_cli_status")["enabled"])
        token = json.loads(old)["token"]
        self.assertEqual(self.rpc(authorization=f"Bearer {token}"), (403, {"error": "本机访问未授权"}))

        self.assertFalse(self.ask("access disable")["enabled"])
        self.assertIn("请先启动 Korvel Desktop", self.refused("desktop status"))
        self.stop_korvel()
        self.assertFalse(self.korvel.call("desktop_cli_status")["enabled"])

    def test_unauthorized_and_malformed_requests_are_refused(self):
        self.enable()
        endpoint = json.loads(self.endpoint_file.read_text())
        port, token = endpoint["port"], endpoint["token"]
        self.assertEqual(self.rpc()[0], 200)
        for headers in ({"origin": ""}, {"origin": "https://evil.example"}, {"host": f"localhost:{port}"}, {"host": "127.0.0.1"},
                        {"host": f"evil.example:{port}"}, {"authorization": None}, {"authorization": f"bearer {token}"},
                        {"authorization": f"Bearer  {token}"}, {"authorization": "Bearer " + "0" * 72}):
            with self.subTest(headers):
                self.assertEqual(self.rpc(**headers), (403, {"error": "本机访问未授权"}))
        filled = json.dumps({"method": "x", "params": ""})
        for expected, request in ((404, {"path": "/rpc/"}), (405, {"verb": "GET"}), (405, {"verb": "OPTIONS"}),
                                  (415, {"content_type": "text/plain"}), (415, {"content_type": None}),
                                  (413, {"body": filled.replace('""', f'"{"x" * (16385 - len(filled))}"')}),
                                  (400, {"body": filled.replace('""', f'"{"x" * (16384 - len(filled))}"')}),
                                  (400, {"body": '{"method":"desktop.status"} more'}), (422, {"body": '"desktop.status"'}),
                                  (422, {"body": '{"params":{}}'}), (400, {"method": "Desktop.status"})):
            with self.subTest(expected, **{name: str(value)[:40] for name, value in request.items()}):
                self.assertEqual(self.rpc(**request)[0], expected)

    @unittest.skipUnless(os.geteuid() == 0, "only root can be somebody else")
    def test_another_user_who_took_the_port_after_a_crash_receives_nothing(self):
        self.enable()
        for address in ("127.0.0.1", "0.0.0.0"):
            with another_user():
                other = socket.create_server((address, 0))
            with self.subTest(address), other:
                self.endpoint_file.write_text(json.dumps({"port": other.getsockname()[1], "token": "secret"}))
                self.assertIn("无法连接 Korvel Desktop", self.refused("codex"))
                other.settimeout(10)
                with other.accept()[0] as client:
                    self.assertEqual(client.recv(1), b"")

    def test_files_that_korvel_did_not_create_are_kept(self):
        skill, old = (self.home / f".agents/skills/{name}/SKILL.md" for name in ("korvel", "korvel-desktop"))
        for path in (self.launcher, skill):
            self.write(path, "mine")
        for command, reason in (("install_desktop_cli", "目标位置已有其他文件，已保留原文件。"),
                                ("uninstall_desktop_cli", "目标位置不是本应用安装的 CLI，已保留原文件。"),
                                ("install_desktop_cli_skill", "目标位置已有其他文件，已保留原文件。"),
                                ("uninstall_desktop_cli_skill", "该 Skill 不是本应用安装的文件，已保留原文件。")):
            with self.subTest(command), self.assertRaisesRegex(Refused, reason):
                self.korvel.call(command)
        self.assertEqual((self.launcher.read_text(), skill.read_text()), ("mine", "mine"))
        self.assertTrue(self.korvel.call("desktop_cli_status")["skillConflict"])

        self.launcher.unlink()
        self.launcher.symlink_to(self.home / "nowhere")
        skill.unlink()
        self.write(old, "---\n  <!-- Managed by korvel-desktop-cli-v1. -->\r\n")
        with self.assertRaisesRegex(Refused, "CLI 安装位置是已有链接"):
            self.enable()
        self.assertTrue(self.korvel.call("desktop_cli_status")["skillUpdateAvailable"])
        config = self.write(self.codex_home / "config.toml", f'[[skills.config]]\npath = "{old}"\nenabled = false\n')
        status = self.korvel.call("install_desktop_cli_skill")
        self.assertEqual((status["skillInstalledPaths"], status["skillUpdateAvailable"]), ([str(skill)], False))
        switched_off = [entry["path"] for entry in tomllib.loads(config.read_text())["skills"]["config"] if not entry["enabled"]]
        self.assertEqual(switched_off, [str(old), str(skill)])
        self.assertFalse(old.parent.exists())
        material = self.korvel.call("desktop_cli_skill_material")
        self.assertEqual((material["content"], material["skillPath"]), (skill.read_text(), str(skill)))
        self.assertFalse(self.korvel.call("uninstall_desktop_cli_skill")["skillInstalled"])
        self.assertFalse(skill.parent.exists())

    def test_the_user_learns_that_the_program_itself_is_in_place_of_the_launcher(self):
        self.launcher.parent.mkdir(parents=True)
        reason = "korvel 是 Korvel 程序本身"
        for put in os.symlink, shutil.copy:
            put(korvel_program, self.launcher)
            with self.assertRaisesRegex(Refused, reason):
                self.enable()
            for command in "codex exec hello", "desktop status":
                self.assertIn(reason, self.refused(command))
            self.launcher.unlink()


class Requests(DesktopCliTest):
    """The test plays the page, which carries out the requests of the command line."""

    def setUp(self):
        super().setUp()
        self.enable()
        self.korvel.call("desktop_cli_controller_ready", ready=True)

    def begin(self, method="desktop.open"):
        """Sends a request without waiting. Returns the id that the page receives, and a function that waits for the
        response."""
        answers = []
        caller = threading.Thread(target=lambda: answers.append(self.rpc(method)))
        caller.start()
        self.addCleanup(caller.join)
        return self.korvel.wait_for("desktop-cli-request")["id"], lambda: caller.join() or answers[0]

    def complete(self, identifier, **outcome):
        self.korvel.call("desktop_cli_complete", id=identifier, method="desktop.open", **outcome)

    def test_a_request_is_carried_out_once_and_answered(self):
        identifier, answer = self.begin()
        active = lambda: self.korvel.call("desktop_cli_request_active", id=identifier)
        claims = [active(), *(self.korvel.call("desktop_cli_claim", id=identifier) for _ in range(2)), active()]
        self.assertEqual(claims, [False, True, False, True])
        self.complete(identifier, result={"page": "usage"})
        self.complete(identifier, error="too late")
        self.assertEqual(answer(), (200, {"result": {"page": "usage"}}))
        identifier, answer = self.begin()
        self.complete(identifier, result=1, error="该页面不可用。")
        self.assertEqual(answer(), (200, {"error": "该页面不可用。"}))
        self.assertEqual([status for _, status in self.log()], ["pending", "completed", "pending", "failed"])

    def test_a_request_that_has_ended_can_change_nothing(self):
        def write(identifier):
            return self.korvel.call("set_network_proxy_mode", mode="system", cliRequestId=identifier)

        identifier, answer = self.begin()
        ended = "本次请求已结束，未继续执行操作。请检查 Desktop 当前状态。"
        with self.assertRaisesRegex(Refused, ended):
            write(identifier)
        self.korvel.call("desktop_cli_claim", id=identifier)
        self.assertEqual(write(identifier), {"mode": "system"})
        unclaimed, second_answer = self.begin()
        self.korvel.call("set_network_proxy_mode", mode="direct")

        self.korvel.call("desktop_cli_controller_ready", ready=False)
        self.assertEqual(answer()[1], {"error": f"Desktop 会话已结束，{OUTCOME_UNKNOWN}"})
        self.assertEqual(second_answer()[1], {"error": "Desktop 会话已结束，本次操作已取消。"})
        with self.assertRaisesRegex(Refused, ended):
            write(identifier)
        self.korvel.call("set_desktop_cli_enabled", enabled=False)
        with self.assertRaisesRegex(Refused, "本机访问已关闭，本次操作未执行。"):
            write(identifier)
        self.assertEqual(self.korvel.call("network_proxy_preference"), {"mode": "direct"})
        self.assertEqual(sorted(self.log()), [("desktop.open", status) for status in ("cancelled", "pending", "pending", "unknown")])

    def test_many_waiting_requests_do_not_block_others(self):
        started = [self.begin() for _ in range(16)]
        for _ in range(24):
            self.assertEqual(self.rpc("desktop.open"), (429, {"error": "Desktop 正在处理其他操作，请稍后重试"}))
        self.assertEqual(self.rpc()[0], 200)
        self.korvel.call("set_desktop_cli_enabled", enabled=False)
        for _, answer in started:
            self.assertEqual(answer()[1], {"error": "本机访问已关闭，本次操作已取消。"})


class InTheWindow(ServiceWindowTest, DesktopCliTest):
    """The real page carries out the requests of the command line."""

    def test_the_user_enables_quenda_and_confirms_its_requests(self):
        self.sign_in()
        self.window.press("更多功能")
        self.window.click("//button[starts-with(normalize-space(), 'Quenda')]")
        self.window.click("main [role=switch]")
        self.eventually(self.endpoint_file.exists)

        (self.programs / "codex").symlink_to(program())
        status, output, errors = self.sh("korvel codex exec --skip-git-repo-check hello")
        self.assertIn("You said: hello", output, errors)
        self.wait_for("运行 Codex (exec) · 已结束")
        self.assertEqual(self.ask("open usage"), {"page": "usage"})
        self.wait_for("AI 对话")
        self.assertEqual(self.ask("settings set networkProxy system"), {"mode": "system"})

        answers = []
        ask_to_stop = lambda: answers.append(self.sh("korvel desktop service stop"))
        for answer in (lambda: self.window.run("setTimeout(() => location.reload())"), lambda: self.window.press("关闭服务")):
            self.ask("open overview")
            self.wait_for("服务已开启")
            caller = threading.Thread(target=ask_to_stop)
            caller.start()
            self.wait_for("这台电脑上的一个程序通过命令行请求关闭服务。")
            answer()
            caller.join()
        self.assertEqual(answers, [(1, "", f"Desktop 会话已结束，{OUTCOME_UNKNOWN}\n"), (0, '{\n  "active": false\n}\n', "")])
        self.wait_for("已关闭 Korvel 中转")
        self.assertIn("请先在 Korvel Desktop 中开启中转服务", self.refused("codex"))
        self.assertEqual(self.ask("service start"), {"active": True})
        self.assertEqual(self.ask("status")["relayReady"], True)


class CodexRuns(ServiceTest, DesktopCliTest):
    def setUp(self):
        super().setUp()
        self.enable()
        self.start_service()

    def start_service(self):
        upstream = {"baseUrl": self.service.address + "/v1", "apiKey": "own-key"}
        self.connect_codex_to_proxy(upstream=upstream)

    def states(self, pid=None):
        return [entry["status"] for entry in self.ask("logs")["tasks"] if pid in (None, entry["task"]["pid"])]

    def test_the_real_codex_runs_and_its_end_is_recorded(self):
        (self.programs / "codex").symlink_to(program())
        for line, expected in (("'say hello'", 0), ("--no-such-option", 2)):
            status, output, errors = self.sh(f"korvel codex exec --skip-git-repo-check {line}")
            self.assertEqual(status, expected, errors)
        self.assertEqual(self.eventually(lambda: self.states()[-1:] == ["exited"] and self.states())[:3],
                         ["starting", "running", "exited"])
        task = self.ask("logs")["tasks"][0]["task"]
        self.assertEqual((task["command"], task["cwd"]), ("exec", str(self.home)))
        self.assertIn("CODEX_HOME 与 Desktop 使用的配置目录不同", self.refused("codex", CODEX_HOME=str(self.programs)))

    def test_a_run_continues_when_korvel_is_killed(self):
        # This Codex prints its process id, how many sockets it has inherited, and which signals it ignores. Then it
        # runs until the test sends a line.
        self.program("codex", 'echo $$ "$@"; ls -l /proc/$$/fd | grep -c socket; grep SigIgn /proc/$$/status; read line; exit 7\n')
        run = subprocess.Popen([self.launcher, "codex", "resume", "a b", "--json"], env=self.environment, cwd=self.home,
                               stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.assertEqual(run.stdout.readline(), f"{run.pid} resume a b --json\n")
        self.assertEqual(run.stdout.readline(), "0\n")
        usual = subprocess.run(["grep", "SigIgn", "/proc/self/status"], stdout=subprocess.PIPE, text=True).stdout
        self.assertEqual(run.stdout.readline(), usual)
        self.eventually(lambda: self.states(run.pid) == ["starting", "running"])
        self.korvel.process.kill()
        self.stop_korvel()
        self.start_service()
        self.assertEqual(self.states(run.pid), ["starting", "running", "unknown"])
        run.communicate("\n")
        self.assertEqual(run.returncode, 7)

        (self.programs / "codex").write_text("#!/no/such/interpreter\n")
        self.assertIn("无法启动 Codex CLI: ", self.refused("codex"))
        self.assertEqual(self.states()[-1], "failed")

    def test_only_real_runs_are_recorded(self):
        task = {"pid": os.getpid(), "cwd": "/", "command": "exec"}

        def start(**change):
            return self.rpc(body=json.dumps({"method": "codex.task.start", "params": task | change}))[1]

        for change in ({"pid": 0}, {"pid": self.korvel.process.pid}, {"cwd": "here"}, {"cwd": "/" + "x" * 4096}, {"command": "run"}):
            self.assertEqual(start(**change), {"error": "任务信息无效"})
        self.assertIn("无法记录任务状态", start(pid=2 ** 31 - 1)["error"])
        identifier = start()["result"]["id"]
        self.assertEqual(start(), {"error": "正在记录其他 CLI 任务，请稍后重试"})
        finish = {"method": "codex.task.finish", "params": {"id": identifier, "exitCode": 0}}
        for _ in range(2):
            self.assertEqual(self.rpc(body=json.dumps(finish))[1], {"result": {}})
        self.assertEqual(self.states(), ["starting", "completed"])


if __name__ == "__main__":
    unittest.main()
