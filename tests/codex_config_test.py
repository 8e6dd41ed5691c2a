import hashlib
import json
import os
import pathlib
import unittest

from korvel import KorvelTest, Refused

CONFIG = """\
# Years of settings
model_provider = 'mine'   # ask first
#experimental_bearer_token = "sk-secret-1"

[ model_providers . mine ]
base_url = "https://relay.example/v1"
api_key = 'sk-secret-2' # until May
http_headers = { Authorization = "Bearer sk-secret-3", x = "y" }

[mcp_servers.db]
command = "db"
[mcp_servers.db.secrets]
value = "sk-secret-4"

[[skills.config]]
path = "/a"
"""

UNREADABLE = "无法读取 config.toml，请检查文件权限后重试"
NOT_SAVED = "保存 config.toml 失败，未保存任何改动，请检查权限或稍后重试"


def sha256(text):
    return hashlib.sha256(text.encode()).hexdigest()


class Editor(KorvelTest):
    def setUp(self):
        super().setUp()
        self.config = self.codex_home / "config.toml"

    def save(self, content, expected_hash):
        return self.korvel.call("save_codex_config_editor", input={"content": content, "expectedHash": expected_hash})

    def refuses(self, text, call, *arguments):
        before = self.config.read_bytes() if self.config.is_file() else None
        self.assertEqual(self.refusal_of(call, *arguments), text)
        self.assertEqual(self.config.read_bytes() if self.config.is_file() else None, before)

    def read(self):
        return self.korvel.call("read_codex_config_editor")

    def test_the_user_edits_the_file_without_seeing_its_secrets(self):
        self.write(self.config, CONFIG)
        editor = self.read()
        self.assertEqual((editor["path"], editor["exists"], editor["expectedHash"]),
                         (str(self.config), True, sha256(CONFIG)))
        self.assertNotIn("sk-secret", editor["content"])

        self.assertIsNone(self.save(editor["content"], editor["expectedHash"]))
        self.assertEqual(self.config.read_text(), CONFIG)
        self.assertEqual([backup.read_text() for backup in (self.codex_home / ".korvel-backups").iterdir()], [CONFIG])

        self.save(editor["content"].replace('"/a"', '"/b"'), editor["expectedHash"])
        self.assertEqual(self.config.read_text(), CONFIG.replace('"/a"', '"/b"'))
        self.refuses("配置在保存前发生变化，未保存任何改动：配置文件在编辑期间已被其它程序修改，请刷新后再保存",
                     self.save, editor["content"], editor["expectedHash"])
        self.refuses("config.toml 语法错误，未保存任何改动，请检查编辑内容", self.save, "a = sk-secret", sha256(CONFIG))
        self.assertNotIn("sk-secret", self.korvel.errors)

        # The editor hides words that look like generated API keys, such as the name of this server. Saving must put the
        # name back.
        server = "[mcp_servers.WeChatDevTools]\n"
        self.write(self.config, server)
        editor = self.read()
        self.save(editor["content"] + "x = 1\n", editor["expectedHash"])
        self.assertEqual(self.config.read_text(), server + "x = 1\n")

    def test_a_missing_file_is_created(self):
        self.assertEqual(self.read(), {"path": str(self.config), "exists": False, "content": "", "expectedHash": sha256("")})
        self.save('model = "a"', sha256(""))
        self.assertEqual(self.config.read_text(), 'model = "a"')
        self.assertEqual(self.config.stat().st_mode & 0o777, 0o600)

    def test_a_file_that_cannot_be_shown_safely_is_not_changed(self):
        broken = "config.toml 语法错误，无法安全显示内容。请通过打开配置目录检查文件"
        for content, text in ((b'api_key = "sk-secret', broken), (b"a = '\xff'", UNREADABLE),
                              (b"#" * (17 << 20), UNREADABLE)):
            with self.subTest(content=content[:20]):
                self.codex_home.mkdir(exist_ok=True)
                self.config.write_bytes(content)
                self.refuses(text, self.read)
                self.refuses(NOT_SAVED, self.save, "", hashlib.sha256(content).hexdigest())
        self.config.unlink()
        self.config.mkdir()
        self.refuses(UNREADABLE, self.read)
        self.refuses(NOT_SAVED, self.save, "", sha256(""))
        self.assertNotIn("sk-secret", self.korvel.errors)

    def test_a_symbolic_link_stays_and_its_target_is_edited(self):
        target = self.write("dotfiles/codex.toml", CONFIG)
        self.codex_home.mkdir()
        self.config.symlink_to(target)
        editor = self.read()
        self.save(editor["content"] + "x = 1\n", editor["expectedHash"])
        self.assertTrue(self.config.is_symlink())
        self.assertEqual(target.read_text(), CONFIG + "x = 1\n")

        target.unlink()
        self.refuses(NOT_SAVED, self.save, "", sha256(""))
        self.assertEqual(os.readlink(self.config), str(target))


class Snapshot(KorvelTest):
    def test_the_snapshot_is_complete_on_a_new_computer(self):
        snapshot = self.korvel.call("read_codex_config_snapshot")
        self.assertEqual([snapshot[key] for key in ("codexHome", "activeProvider", "baseUrl", "hasApiKey")],
                         [str(self.codex_home), None, None, False])
        self.assertFalse(snapshot["config"]["exists"] or snapshot["auth"]["exists"] or snapshot["digest"]["parsed"])
        self.assertEqual(snapshot["managedStatus"]["source"], "none")
        self.assertIn({"key": "NO_PROXY", "value": None, "set": False, "level": None}, snapshot["env"])
        self.assertFalse(self.codex_home.exists())

    def test_korvels_settings_are_marked_and_their_secrets_masked(self):
        self.write(self.codex_home / "config.toml", CONFIG)
        self.korvel.call("apply_relay_config", config={
            "baseUrl": "https://me:sk-secret-5@relay.example/v1", "apiKey": "sk-secret-6", "model": "gpt-5.5",
            "providerId": "relay", "providerName": "Korvel"})
        snapshot = self.korvel.call("read_codex_config_snapshot")
        self.assertNotRegex(json.dumps(snapshot), "sk-secret-[0-9]")
        self.assertEqual(snapshot["managedStatus"], {"level": "ok", "source": "snapshot", "issues": []})
        marks = snapshot["config"]["lineMarks"] + snapshot["auth"]["lineMarks"]
        self.assertEqual((len(marks), {mark["level"] for mark in marks}), (9, {"expected"}))
        self.assertEqual(snapshot["digest"]["route"]["owner"], "desktop")
        self.assertEqual(snapshot["digest"]["reset"]["removes"][0]["detail"], "custom")


class Projects(KorvelTest):
    def setUp(self):
        super().setUp()
        self.home = self.home.resolve()
        for folder in ("a", "B", "c"):
            (self.home / folder).mkdir()
        (self.home / "link").symlink_to("a")

    def listed(self):
        return [(project["name"], pathlib.Path(project["path"]).name, project["trustLevel"])
                for project in self.korvel.call("list_codex_projects")]

    def test_projects_come_from_the_configuration_or_in_the_order_of_the_app(self):
        self.write(self.codex_home / "config.toml", f"""
            [projects."{self.home}/link"]
            trust_level = "untrusted"
            [projects."{self.home}/B"]
            [projects."{self.home}/a/ "]
            trust_level = "trusted"
            [projects."{self.home}/gone"]
            [projects." "]
        """)
        self.assertEqual(self.listed(), [("a", "a", "trusted"), ("B", "B", None)])

        state = self.codex_home / ".codex-global-state.json"
        self.write(state, json.dumps({
            "project-order": ["one", "none", 1],
            "local-projects": {"one": {"rootPaths": [f"{self.home}/c", 1, f"{self.home}/gone"]}},
            "active-workspace-roots": [f" {self.home}/link ", f"{self.home}/c/"]}))
        self.assertEqual(self.listed(), [("c", "c", None), ("a", "a", "trusted")])

        for text, count in (('{"project-order": []}', 0), ("{}", 2), ("{", 2)):
            state.write_text(text)
            self.assertEqual(len(self.listed()), count, text)

    def test_a_broken_configuration_is_reported(self):
        self.write(self.codex_home / "config.toml", "api_key = sk-secret")
        with self.assertRaisesRegex(Refused, "^解析当前工具项目配置失败: 第 1 行第 11 个字符：[^-]*$"):
            self.listed()


if __name__ == "__main__":
    unittest.main()
