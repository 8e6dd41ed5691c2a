import contextlib
import json
import sqlite3
import unittest

from codex import AppServer, program, run_codex
from service import ServiceTest


class CodexSessions(ServiceTest):
    def setUp(self):
        super().setUp()
        (self.programs / "codex").symlink_to(program())
        self.environment["HTTPS_PROXY"] = "http://127.0.0.1:9"
        self.work = self.home / "work"
        self.work.mkdir()

    def use_provider(self, name):
        """What Codex used before Korvel."""
        self.write(".codex/config.toml", f"""
            model = "gpt-5.5"
            model_provider = "{name}"
            [model_providers.{name}]
            name = "{name}"
            base_url = "{self.service.address}/v1"
            wire_api = "responses"
            experimental_bearer_token = "token"
        """)

    def talk(self, *texts):
        with AppServer(self.environment) as codex:
            return [codex.talk(self.work, text) for text in texts]

    def listed(self):
        with AppServer(self.environment) as codex:
            return {thread["id"] for thread in codex.ask("thread/list", limit=50)["data"]}

    def archive(self, *texts):
        threads = self.talk(*texts)
        for thread in threads:
            self.assertEqual(run_codex(self.environment, "archive", thread).returncode, 0)
        return threads

    def replace_codex(self, script):
        (self.programs / "codex").unlink()
        self.program("codex", f'[ "$1" = delete ] || exec {program()} "$@"\n{script}')

    def test_archived_conversations_are_deleted_by_codex_itself(self):
        self.use_provider("old")
        kept, = self.talk("keep me")
        first, second, third = self.archive("one", "two", "three")
        # An edited conversation lies in several files.
        with AppServer(self.environment) as codex:
            edited = codex.talk(self.work, "edited")
            codex.say(edited, "wrong")
            turns = codex.ask("thread/read", threadId=edited, includeTurns=True)["thread"]["turns"]
            codex.ask("thread/revert", threadId=edited, beforeTurnId=turns[1]["id"])
        self.assertEqual(run_codex(self.environment, "archive", edited).returncode, 0)
        scan = self.korvel.call("scan_codex_archives")
        self.assertTrue(scan["env"]["ready"], scan["env"])
        group, = scan["projects"]
        self.assertEqual((group["displayCwd"], {item["title"] for item in group["sessions"]}),
                         ("~/work", {"one", "two", "three", "edited"}))
        folder = self.codex_home / "archived_sessions"
        self.assertEqual(scan["totalBytes"], sum(file.stat().st_size for file in folder.iterdir()))

        report = self.korvel.call("delete_codex_archives", ids=[first, edited, kept, "unknown"])
        self.assertEqual((set(report["deletedIds"]), report["failed"]), ({first, edited}, None))
        self.assertEqual([event["done"] for event in self.korvel.events("codex-cleanup")], [0, 1, 2])
        self.assertEqual(len(list(folder.iterdir())), 2)

        # Codex says that it is done, and isn't.
        self.replace_codex("exit 0")
        report = self.korvel.call("delete_codex_archives", ids=[second, third])
        self.assertEqual((report["deletedIds"], report["failed"]["id"], report["failed"]["fileGone"]), ([], second, False))

        # The user stops while the first one is being deleted.
        self.replace_codex(f'echo >{self.home}/deleting; while [ -e {self.home}/deleting ]; do sleep 0.05; done; exec {program()} "$@"')
        answer = self.korvel.start("delete_codex_archives", ids=[second, third])
        self.eventually((self.home / "deleting").exists)
        self.korvel.call("cancel_codex_cleanup")
        (self.home / "deleting").unlink()
        report = answer.result()
        self.assertEqual((report["deletedIds"], report["cancelled"]), ([second], True))
        self.assertEqual(self.korvel.call("scan_codex_archives")["totalCount"], 1)
        self.assertEqual(self.listed(), {kept})

    def test_conversations_of_another_provider_are_listed_again(self):
        self.use_provider("old")
        threads = set(self.talk("one", "two", "three"))
        archived, = self.archive("four")
        busy = min(threads)
        with AppServer(self.environment) as codex:
            codex.ask("thread/resume", threadId=busy)
            self.connect_codex()
            self.assertEqual(self.listed(), set())
            self.assertEqual(self.korvel.call("codex_legacy_thread_count"), {"active": 3, "archived": 1})

            # What Codex has open stays as it is, and loses nothing that is said now.
            self.assertEqual(self.korvel.call("adopt_codex_legacy_threads"), {"migrated": 2, "skipped": None})
            adoption = self.korvel.call("adopt_codex_legacy_threads")
            self.assertEqual(adoption, {"migrated": 0, "skipped": "这些对话正在 Codex 中打开，请退出 Codex 后重试"})
            codex.say(busy, "still here")
            self.assertEqual(self.listed(), threads - {busy})
        self.assertEqual(self.korvel.call("adopt_codex_legacy_threads"), {"migrated": 1, "skipped": None})
        self.assertEqual(self.korvel.call("codex_legacy_thread_count"), {"active": 0, "archived": 1})
        self.assertEqual(self.listed(), threads)
        with AppServer(self.environment) as codex:
            turns = codex.ask("thread/read", threadId=busy, includeTurns=True)["thread"]["turns"]
            self.assertIn("still here", json.dumps(turns))
            codex.ask("thread/resume", threadId=busy)
            codex.say(busy, "and on")

        # One copy for each time that something moved, however quickly they followed each other.
        backups = sorted((self.codex_home / ".korvel-backups").glob("state-*"))
        providers = []
        for backup in backups:
            with contextlib.closing(sqlite3.connect(backup)) as database:
                providers.append({name for name, in database.execute("SELECT model_provider FROM threads")})
        self.assertEqual(providers, [{"old"}, {"old", "custom"}])

    def test_without_a_backup_nothing_is_moved(self):
        self.use_provider("old")
        threads = self.talk("one")
        (self.codex_home / ".korvel-backups").write_text("in the way")
        adoption = self.korvel.call("adopt_codex_legacy_threads")
        self.assertEqual(adoption["migrated"], 0)
        self.assertRegex(adoption["skipped"], "^创建备份目录失败: ")
        self.assertEqual(self.listed(), set(threads))


if __name__ == "__main__":
    unittest.main()
