import base64
import contextlib
import hashlib
import json
import os
import sqlite3
import time
import unittest

from zelvo import ProjectTest

PNG = b"\x89PNG\r\n\x1a\n" + bytes(8)


class ThreadsTest(ProjectTest):
    """Tests with a small database and short rollout files in place of those of the real Codex."""

    def setUp(self):
        super().setUp()
        self.codex_home.mkdir()
        self.codex("CREATE TABLE threads (id, title, cwd, rollout_path, updated_at, archived, archived_at)")

    def codex(self, statement, *values):
        with contextlib.closing(sqlite3.connect(self.codex_home / "state_5.sqlite", isolation_level=None)) as database:
            database.execute(statement, values)

    def codex_thread(self, id, messages=(), title="Title"):
        rollout = self.write(f"{id}.jsonl", "".join(json.dumps({
            "timestamp": f"2026-01-01T00:00:0{second}.000Z" if second else None, "type": "event_msg",
            "payload": {"type": "user_message", "message": message}}) + "\n" for second, message in enumerate(messages)))
        self.codex("INSERT INTO threads VALUES (?, ?, ?, ?, 100, 0, 0)", id, title, str(self.work), str(rollout))

    def free(self):
        return [thread["codexThreadId"] for thread in self.call("codex_threads", projects=self.projects)]


class Adoption(ThreadsTest):
    def test_a_conversation_of_this_computer_becomes_a_thread_with_its_history(self):
        self.codex_thread("c1", ["one", "two"])
        self.codex_thread("c2")
        self.assertEqual(self.free(), ["c1", "c2"])
        history = self.call("codex_thread_history", codexThreadId="c1", projects=self.projects)
        self.assertEqual([(item["seq"], item["createdAt"], item["payload"]) for item in history["events"]],
                         [(1, 100_000, {"text": "one"}), (2, 1767225601000, {"text": "two"})])

        self.assertEqual(self.adopt("c1"), "t1")
        self.assertEqual(self.events(), [(1, "user.message", '{"text":"one"}'), (2, "user.message", '{"text":"two"}')])
        self.assertEqual(self.sql("SELECT last_seq, owner, state FROM zelvo_threads"), [(2, "idle", "idle")])
        self.assertEqual(self.free(), ["c2"])
        before = self.content()
        self.assertEqual(self.adopt("c1", "t2", workspaceId="w2"), "t1")
        self.assertEqual(self.content(), before)
        self.assertEqual(self.call("thread_for_codex_thread", codexThreadId="c1"), "t1")

        self.assertTrue(self.call("release_adopted_codex_thread", threadId="t1"))
        self.assertFalse(self.call("release_adopted_codex_thread", threadId="t1"))
        self.assertEqual((self.events(), self.free()), ([], ["c1", "c2"]))
        self.adopt("c1")
        self.accept("a", workspaceId="w1")
        self.assertFalse(self.call("release_adopted_codex_thread", threadId="t1"))

    def test_what_cannot_be_adopted_changes_nothing(self):
        self.codex_thread("c1", ["one"])
        self.codex_thread("c2")
        self.adopt("c2")
        for changes, text in (({"threadId": " "}, "threadId 非法"), ({"workspaceKind": "Shared_local"}, "workspaceKind 非法"),
                              ({"projects": []}, "这条本机会话当前无法访问"), ({"codexThreadId": "c3"}, "这条本机会话当前无法访问"),
                              ({"projectId": "p2"}, "这条本机会话不属于所选项目"),
                              ({"workspaceId": "w2"}, "登记接管 Zelvo thread 失败：UNIQUE constraint failed: zelvo_threads.thread_id")):
            with self.subTest(text=text):
                self.assertEqual(self.refusal("adopt_codex_thread", input=self.adoption("c1") | changes), text)

    def test_a_thread_moves_to_another_codex_thread_only_by_a_fork(self):
        self.accept("a")
        self.accept("b", "t2")
        for _ in range(2):
            self.assertIsNone(self.call("bind_codex_thread", threadId="t1", codexThreadId="A"))
        self.assertEqual(self.refusal("bind_codex_thread", threadId="t1", codexThreadId="B"),
                         "该 Zelvo thread 已绑定另一个 Codex thread，禁止静默 fork")
        self.assertEqual(self.refusal("bind_codex_thread", threadId="t9", codexThreadId="B"), "Zelvo thread 不存在")
        for command, step in (("bind_codex_thread", "绑定"), ("rebind_codex_thread_after_fork", "改绑")):
            self.assertEqual(self.refusal(command, threadId="t2", codexThreadId="A"),
                             f"{step} Codex thread 失败：UNIQUE constraint failed: zelvo_threads.codex_thread_id")

        for fork in "BC":
            self.assertIsNone(self.call("rebind_codex_thread_after_fork", threadId="t1", codexThreadId=fork))
        self.assertEqual([self.call("thread_for_codex_thread", codexThreadId=id) for id in "ABC"], ["t1", None, "t1"])
        for id in "ABC":
            self.codex_thread(id)
        self.assertEqual(self.free(), ["B"])


class Directory(ThreadsTest):
    def listed(self, device="phone"):
        return {thread["id"]: thread for thread in self.call("directory_threads", phoneDeviceId=device)}

    def test_a_phone_sees_the_title_and_state_of_each_thread(self):
        self.codex_thread("c1", title=" Codex's title ")
        self.adopt("c1", "adopted")
        first = self.accept("a")
        self.report(first, "succeeded", "confirmed", "delivered")
        self.accept("b")
        threads = self.listed()
        thread = threads["t1"]
        self.assertEqual((thread["title"], thread["state"], thread["latestOperation"]["prompt"]), ("do a", "queued", "do b"))
        self.assertNotIn("archivedAt", thread)
        self.assertEqual((threads["adopted"]["title"], threads["adopted"]["latestOperation"], threads["adopted"]["state"]),
                         ("Codex's title", None, "succeeded"))
        tokens = [thread["opaqueThreadToken"] for thread in threads.values()]
        self.assertEqual([thread["opaqueThreadToken"] for thread in self.listed().values()], tokens)
        self.assertFalse(set(tokens) & {thread["opaqueThreadToken"] for thread in self.listed("other").values()})

    def test_a_thread_counts_as_archived_when_codex_has_archived_or_lost_it(self):
        self.codex_thread("c1")
        self.adopt("c1")
        archived_at = lambda: self.listed()["t1"].get("archivedAt")
        self.assertIsNone(archived_at())
        self.codex("UPDATE threads SET archived = 1, archived_at = 7")
        self.assertEqual(archived_at(), 7000)
        self.codex("DELETE FROM threads")
        self.assertEqual(archived_at(), self.listed()["t1"]["updatedAt"])
        os.rename(self.codex_home, self.home / "away")
        self.assertIsNone(archived_at())
        os.rename(self.home / "away", self.codex_home)
        self.accept("a", workspaceId="w1")
        self.assertIsNone(archived_at())

    def test_approvals_and_blocked_turns_are_shown_and_damage_is_reported(self):
        failed = self.accept("a")
        self.report(failed, "running", "possible", "delivered")
        for id, payload in (("x", {"summary": "rm"}), ("y", {})):
            self.call("create_approval", input={"approvalId": id, "operationId": failed, "request": payload, "expiresAt": int(time.time() * 1000) + 60000})
        self.assertEqual([approval["summary"] for approval in self.listed()["t1"]["pendingApprovals"]],
                         ["rm", "当前工具请求确认操作"])
        held = self.accept("b")
        self.report(failed, "failed", "possible", "delivered")
        self.assertEqual(self.listed()["t1"]["queueBlockedByOperationId"], failed)
        self.sql("UPDATE zelvo_operations SET state = 'cancelled' WHERE operation_id = ?", held)
        self.assertNotIn("queueBlockedByOperationId", self.listed()["t1"])

        self.sql("UPDATE zelvo_operations SET request_json = '{}'")
        self.assertEqual(self.refusal_of(self.listed), "会话目录 operation 缺少 prompt")
        self.assertEqual(self.refusal("directory_threads", phoneDeviceId=" "), "phoneDeviceId 非法")


class Artifacts(ThreadsTest):
    def register(self, operation, content):
        return self.call("register_generated_artifact",
                         input={"operationId": operation, "base64": base64.b64encode(content).decode()})

    def test_a_generated_picture_is_kept_for_its_operation(self):
        first, second = self.accept("a"), self.accept("b")
        artifact = self.register(first, PNG)
        self.register(second, PNG)
        self.assertEqual(artifact, {
            "artifactId": artifact["artifactId"], "threadId": "t1", "operationId": first, "kind": "generated_image",
            "name": "生成图片.png", "mime": "image/png", "size": 16, "digest": "sha256:" + hashlib.sha256(PNG).hexdigest()})
        files = self.data / "zelvo/artifacts"
        self.assertEqual((files / f"{artifact['artifactId']}.png").read_bytes(), PNG)
        self.assertEqual(len(list(files.iterdir())), 2)
        self.assertEqual(self.call("list_artifacts", threadId="t1", operationId=first), [artifact])
        self.assertEqual(len(self.call("list_artifacts", threadId="t1")), 2)
        self.assertEqual(self.call("artifact_by_id", artifactId=artifact["artifactId"]), artifact)
        self.assertIsNone(self.call("artifact_by_id", artifactId="x"))

    def test_invalid_pictures_leave_no_files(self):
        operation = self.accept("a")
        picture = base64.b64encode(PNG).decode()
        for name, content, text in (
                (operation, picture[:-1], "当前工具返回的生成图片格式无效"), (operation, "", "生成文件为空或超过 Zelvo 允许的大小"),
                (operation, base64.b64encode(b"BM" + PNG).decode(), "当前工具返回了不支持的生成图片格式"),
                (" ", picture, "operationId 非法"), ("x", picture, "生成文件对应的 operation 不存在：no such row")):
            with self.subTest(text=text):
                self.assertEqual(self.refusal("register_generated_artifact", input={"operationId": name, "base64": content}), text)
        self.assertFalse((self.data / "zelvo/artifacts").exists() and os.listdir(self.data / "zelvo/artifacts"))


if __name__ == "__main__":
    unittest.main()
