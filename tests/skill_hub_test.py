import json
import shutil
import unittest

from codex import AppServer
from service import ServiceTest

SKILL = "react-review"
MINE = "---\nname: mine\ndescription: By hand.\n---\n"


class SkillHub(ServiceTest):
    def setUp(self):
        super().setUp()
        self.agents = self.home / ".agents"
        self.codex_home.mkdir()

    def find(self, **query):
        return self.korvel.call("skill_hub_catalog", query={"sortBy": "score", "page": 1, "pageSize": 20} | query)

    def install(self, slug=SKILL, version="1.0.0"):
        return self.korvel.call("install_skill_hub_skill", request={"slug": slug, "version": version})

    def publish(self, slug, version, files=None):
        self.service.control("marketplace", slug=slug, version=version, files=files)

    def installed(self):
        return {entry["skill"]["id"]: entry for entry in self.korvel.call("skill_hub_installed")}

    def backups(self, reason):
        return [backup["id"] for backup in self.korvel.call("skill_hub_backups") if backup["reason"] == reason]

    def on_disk(self, below="."):
        """Returns everything below the folder by its path: the content of files, and False for folders."""
        paths = (self.agents / below).rglob("*")
        return {str(path): path.is_file() and path.read_bytes() for path in paths}

    def in_codex(self, codex):
        """Returns which skills Codex itself considers to be enabled."""
        [found] = codex.ask("skills/list", cwds=[str(self.home)], forceReload=True)["data"]
        return {skill["name"]: skill["enabled"] for skill in found["skills"] if str(self.agents) in skill["path"]}

    def test_a_skill_is_found_installed_disabled_updated_removed_and_restored(self):
        self.write(".agents/skills/mine/SKILL.md", MINE)
        self.write(".codex/config.toml", "# mine\nmodel = 'gpt-5.5'\n")
        categories = self.korvel.call("skill_hub_categories")
        self.assertIn({"key": "development", "name": "编程开发", "nameEn": "Development"}, categories)
        self.assertEqual(self.find()["total"], 1000)
        self.assertEqual(self.find(keyword="React 组件代码审查", category="writing")["total"], 0)
        [skill] = self.find(keyword="React 组件代码审查", category="development")["skills"]
        self.assertEqual((skill["id"], skill["installable"]), (SKILL, True))
        info = self.korvel.call("skill_hub_package_info", slug=SKILL, version=skill["version"])
        self.assertEqual((info["fileCount"], info["signed"], info["hasDependencies"]), (3, True, True))

        self.assertEqual(self.install(version=skill["version"])["state"], "current")
        with AppServer(self.environment) as codex:
            self.assertEqual(self.in_codex(codex), {SKILL: True, "mine": True})
            self.korvel.call("set_skill_hub_skill_enabled", id=SKILL, enabled=False)
            self.assertEqual(self.in_codex(codex), {SKILL: False, "mine": True})
            self.korvel.call("set_skill_hub_skill_enabled", id=SKILL, enabled=True)
            self.assertEqual(self.in_codex(codex), {SKILL: True, "mine": True})
            # The user can also disable a skill in Codex itself.
            file = self.agents / "skills" / SKILL / "SKILL.md"
            codex.ask("skills/config/write", path=str(file), enabled=False)
            self.assertEqual({id: entry["enabled"] for id, entry in self.installed().items()},
                             {SKILL: False, "mine": True})

        self.publish(SKILL, "9.0.0")
        entry = self.installed()[SKILL]
        self.assertEqual((entry["status"]["state"], entry["skill"]["version"], entry["skill"]["displayName"]),
                         ("update_available", "9.0.0", "React 组件代码审查"))
        self.assertEqual(self.install(version="9.0.0")["installedVersion"], "9.0.0")
        before = self.on_disk()
        self.korvel.call("remove_skill_hub_skill", id=SKILL)
        self.assertEqual(set(self.installed()), {"mine"})
        [backup] = self.backups("removed")
        self.korvel.call("restore_skill_hub_backup", backupId=backup)
        self.assertEqual(self.on_disk(), before)
        self.assertEqual(self.installed()[SKILL]["status"]["state"], "current")
        self.assertTrue((self.codex_home / "config.toml").read_text().startswith("# mine\nmodel = 'gpt-5.5'\n"))

    def test_an_invalid_package_changes_nothing_on_the_disk(self):
        self.install()
        before = self.on_disk()
        text = MINE.replace("mine", SKILL)
        packages = {
            "该 Skill 安装包包含不安全或重复的文件路径，已停止安装": {"SKILL.md": text, "../../../evil": "x"},
            "该 Skill 缺少 SKILL.md，暂时无法安装": {"skill.md": text},
            "该 Skill 的说明文件格式不受支持，暂时无法安装": {"SKILL.md": "# no front matter"},
            "Skill 安装包校验未通过，请稍后重试": {"SKILL.md": text.replace(SKILL, "Other Name")},
        }
        for message, files in packages.items():
            with self.subTest(message):
                self.publish(SKILL, "2.0.0", files)
                self.assertEqual(self.refusal_of(self.install, version="2.0.0"), message)

        self.publish(SKILL, "2.0.0", {"SKILL.md": text})
        keys = "/platform/keys"
        unreachable = "无法连接 SkillHub，请检查网络后重试"

        def redirect(location, times=1):
            return {"status": 302, "headers": {"location": location}, "times": times}

        faults = [
            ("/file", {"status": 200, "body": "forged"}, "Skill 文件完整性校验未通过，已停止安装"),
            ("/file", {"status": 200, "body": text[:9], "cut": True}, "SkillHub 数据传输未完成，请检查网络后重试"),
            ("/files", {"status": 200, "body": " " * (4 << 20) + "{}"}, "SkillHub 返回的数据超出当前支持范围"),
            (keys, {"status": 200, "body": '{"keys":[]}'}, "无法识别 SkillHub 的内容签名，暂时无法安装"),
            (keys, {"status": 500}, "暂时无法从 SkillHub 获取数据，请稍后重试"),
            (keys, redirect("http://api.skills.test/api/v1/open/platform/keys"), unreachable),
            (keys, redirect("https://skills.example/keys"), unreachable),
            (keys, redirect("/api/v1/open/platform/keys", times=5), unreachable),
        ]
        for path, fault, message in faults:
            with self.subTest(message, fault=str(fault)[:80]):
                self.service.fail(path, **{"times": 1} | fault)
                self.assertEqual(self.refusal_of(self.install, version="2.0.0"), message)
                self.service.clear_faults()
        self.assertEqual(self.on_disk(), before)
        self.assertFalse((self.home / "evil").exists())

        self.service.fail(keys, **redirect("https://api.skills.test/api/v1/open/platform/keys", times=4))
        self.assertEqual(self.install(version="2.0.0")["installedVersion"], "2.0.0")

    def test_a_failed_request_does_not_hide_the_updates_of_other_skills(self):
        for slug in SKILL, "vue-review":
            self.install(slug)
            self.publish(slug, "9.0.0")
        self.service.fail("/vue-review", held=True)
        # A redirect to another host is never followed.
        self.service.fail(f"/{SKILL}", status=302, headers={"location": "https://skills.example/"})
        installed = self.korvel.start("skill_hub_installed")
        self.eventually(lambda: "metadata request failed" in self.korvel.errors)
        self.service.clear_faults()
        self.assertEqual({entry["skill"]["id"]: entry["status"]["state"] for entry in installed.result()},
                         {SKILL: "current", "vue-review": "update_available"})

    def test_without_the_marketplace_the_installed_skills_still_show(self):
        self.install()
        self.assertEqual(self.installed()[SKILL]["skill"]["downloads"] > 0, True)
        self.service.stop()
        entry = self.installed()[SKILL]
        self.assertEqual((entry["skill"]["displayName"], entry["status"]["state"]), ("React 组件代码审查", "current"))
        self.assertEqual(self.refusal_of(self.find), "无法连接 SkillHub，请检查网络后重试")

    def test_an_interrupted_update_is_undone_at_the_next_start(self):
        self.install()
        before = self.on_disk("skills")
        self.install(version="2.0.0")
        # Leave the disk as if Korvel had ended after it removed the old version, before it installed the new one.
        shutil.rmtree(self.agents / "skills" / SKILL)
        [record] = (self.agents / ".korvel-skill-hub/backups").glob("*.json")
        (self.agents / f".korvel-skill-hub/installs/{SKILL}.json").write_text(
            json.dumps(json.loads(record.read_text())["marker"], indent=2, ensure_ascii=False))
        self.stop_korvel()
        self.assertEqual(self.installed()[SKILL]["status"]["installedVersion"], "1.0.0")
        self.assertEqual(self.on_disk("skills"), before)


if __name__ == "__main__":
    unittest.main()
