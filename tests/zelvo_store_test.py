import contextlib
import hashlib
import itertools
import os
import random
import resource
import sqlite3
import threading
import time
import unittest

from korvel import Refused
from zelvo import StoreTest

DAY = 24 * 60 * 60 * 1000


def now_ms():
    return int(time.time() * 1000)


# Returns the SQL that creates a database with this older version of Korvel's schema.
def old_schema(version):
    since = lambda first, text: text if version >= first else ""
    kinds = "'managed_worktree', 'shared_non_git'" + since(7, ", 'shared_local'")
    return f"""
CREATE TABLE zelvo_workspaces (workspace_id TEXT PRIMARY KEY, project_id TEXT NOT NULL,
    kind TEXT NOT NULL CHECK (kind IN ({kinds})), root_ref TEXT NOT NULL, repo_fingerprint TEXT,
    state TEXT NOT NULL, manifest_json TEXT NOT NULL, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL);
CREATE TABLE zelvo_threads (thread_id TEXT PRIMARY KEY, codex_thread_id TEXT,
    workspace_id TEXT NOT NULL REFERENCES zelvo_workspaces(workspace_id) ON DELETE RESTRICT,
    owner TEXT NOT NULL, owner_generation INTEGER NOT NULL DEFAULT 0, epoch TEXT NOT NULL,
    last_seq INTEGER NOT NULL DEFAULT 0, state TEXT NOT NULL, runtime_cwd TEXT NOT NULL,
    created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL
    {since(4, ", owner_reason_code TEXT")} {since(6, ", forked_from_codex_thread_id TEXT")});
CREATE UNIQUE INDEX ux_zelvo_threads_codex ON zelvo_threads(codex_thread_id) WHERE codex_thread_id IS NOT NULL;
CREATE TABLE zelvo_operations (operation_id TEXT PRIMARY KEY, client_operation_id TEXT NOT NULL,
    device_id TEXT NOT NULL, thread_id TEXT NOT NULL REFERENCES zelvo_threads(thread_id) ON DELETE RESTRICT,
    kind TEXT NOT NULL, request_json TEXT NOT NULL, delivery_state TEXT NOT NULL, effect_state TEXT NOT NULL,
    state TEXT NOT NULL, codex_turn_id TEXT, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL
    {since(5, ", accepted_seq INTEGER NOT NULL DEFAULT 0")}, UNIQUE (device_id, client_operation_id));
CREATE INDEX idx_zelvo_operations_recovery ON zelvo_operations(state, updated_at);
{"" if version >= 5 else "CREATE INDEX idx_zelvo_operations_thread_created ON zelvo_operations(thread_id, created_at);"}
{since(5, '''CREATE UNIQUE INDEX ux_zelvo_operations_thread_seq ON zelvo_operations(thread_id, accepted_seq);
CREATE TRIGGER trg_zelvo_operations_accepted_seq_insert BEFORE INSERT ON zelvo_operations WHEN NEW.accepted_seq <= 0
    BEGIN SELECT RAISE(ABORT, 'accepted_seq must be positive'); END;
CREATE TRIGGER trg_zelvo_operations_accepted_seq_update BEFORE UPDATE OF accepted_seq ON zelvo_operations
    WHEN NEW.accepted_seq <= 0 BEGIN SELECT RAISE(ABORT, 'accepted_seq must be positive'); END;''')}
{since(2, f'''CREATE TABLE zelvo_queue_barriers (thread_id TEXT PRIMARY KEY REFERENCES zelvo_threads(thread_id)
    ON DELETE CASCADE, blocker_operation_id TEXT NOT NULL REFERENCES zelvo_operations(operation_id) ON DELETE RESTRICT,
    state TEXT NOT NULL, updated_at INTEGER NOT NULL {since(7, ", blocked_until_seq INTEGER NOT NULL DEFAULT 0")});
INSERT INTO zelvo_queue_barriers (thread_id, blocker_operation_id, state, updated_at) VALUES ('t1', 'a', 'blocked', 9);
''')}
{since(3, '''CREATE TABLE zelvo_thread_tokens (device_id TEXT NOT NULL, thread_id TEXT NOT NULL
    REFERENCES zelvo_threads(thread_id) ON DELETE CASCADE, opaque_thread_token TEXT NOT NULL UNIQUE,
    created_at INTEGER NOT NULL, PRIMARY KEY (device_id, thread_id));
INSERT INTO zelvo_thread_tokens VALUES ('phone', 't1', 'token', 9);''')}
CREATE TABLE zelvo_timeline_events (thread_id TEXT NOT NULL REFERENCES zelvo_threads(thread_id) ON DELETE CASCADE,
    epoch TEXT NOT NULL, seq INTEGER NOT NULL CHECK (seq > 0),
    operation_id TEXT REFERENCES zelvo_operations(operation_id) ON DELETE SET NULL, kind TEXT NOT NULL,
    payload_json TEXT NOT NULL, created_at INTEGER NOT NULL, PRIMARY KEY (thread_id, epoch, seq));
CREATE TABLE zelvo_approvals (approval_id TEXT PRIMARY KEY,
    operation_id TEXT NOT NULL REFERENCES zelvo_operations(operation_id) ON DELETE CASCADE, state TEXT NOT NULL,
    request_payload TEXT NOT NULL, decision_payload TEXT, expires_at INTEGER NOT NULL, created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL);
CREATE TABLE zelvo_artifacts (artifact_id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES zelvo_threads(thread_id) ON DELETE CASCADE,
    operation_id TEXT NOT NULL REFERENCES zelvo_operations(operation_id) ON DELETE CASCADE, kind TEXT NOT NULL,
    local_locator TEXT NOT NULL, display_name TEXT NOT NULL, mime TEXT NOT NULL, size INTEGER NOT NULL,
    digest TEXT NOT NULL, created_at INTEGER NOT NULL);
CREATE TABLE zelvo_notification_outbox (notification_id TEXT PRIMARY KEY, device_id TEXT NOT NULL,
    event_type TEXT NOT NULL, opaque_thread_token TEXT NOT NULL, dedupe_key TEXT NOT NULL UNIQUE, state TEXT NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0, available_at INTEGER NOT NULL, created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL);

INSERT INTO zelvo_workspaces VALUES ('w1', 'p1', 'shared_non_git', '/code', NULL, 'ready', '{{}}', 1, 2);
INSERT INTO zelvo_threads (thread_id, codex_thread_id, workspace_id, owner, epoch, last_seq, state, runtime_cwd,
    created_at, updated_at) VALUES ('t1', 'c1', 'w1', 'idle', 'e1', 1, 'queued', '/code', 1, 2);
INSERT INTO zelvo_operations (operation_id, client_operation_id, device_id, thread_id, kind, request_json,
    delivery_state, effect_state, state, created_at, updated_at {since(5, ", accepted_seq")})
    SELECT column1, column1, 'phone', 't1', 'turn.submit', '{{"prompt":"p","billingScopeId":"b"}}', 'accepted', 'none',
        'queued', column2, column2 {since(5, ", column3")}
    FROM (VALUES ('b', 100, 3), ('a', 100, 2), ('c', 50, 1));
INSERT INTO zelvo_timeline_events VALUES ('t1', 'e1', 1, 'a', 'user.message', '{{}}', 3);
INSERT INTO zelvo_approvals VALUES ('ap1', 'a', 'pending', '{{}}', NULL, 5, 3, 3);
INSERT INTO zelvo_artifacts VALUES ('ar1', 't1', 'a', 'generated_image', '/x.png', 'x', 'image/png', 5, 'd', 3);
INSERT INTO zelvo_notification_outbox VALUES ('n1', 'phone', 'turn_completed', 'token', 'k', 'pending', 0, 4, 3, 3);
PRAGMA user_version = {version};"""


def block_with(content, text):
    start = content.index(text) // 4096 * 4096
    return slice(start, start + 4096)


class Opening(StoreTest):
    def old_file(self, version, change=""):
        self.file.parent.mkdir(parents=True, exist_ok=True)
        with contextlib.closing(sqlite3.connect(self.file)) as database:
            database.executescript(old_schema(version) + change)

    def columns(self):
        return {table: sorted(column for _, column, *_ in self.sql(f"PRAGMA table_info({table})"))
                for table in self.content()}

    def rows(self):
        """Returns the rows of each table with their column names, because upgrades add columns."""
        return {table: [dict(zip([column[1] for column in self.sql(f"PRAGMA table_info({table})")], row)) for row in rows]
                for table, rows in self.content().items()}

    def test_files_of_all_versions_are_upgraded_without_loss(self):
        self.assertEqual(self.call("store_initialize"), {"schemaVersion": 8, "path": str(self.file)})
        self.assertEqual(self.sql("PRAGMA journal_mode"), [("wal",)])
        named = "SELECT type, name FROM sqlite_master WHERE name NOT LIKE 'sqlite_%' ORDER BY 1, 2"
        new, names = self.columns(), self.sql(named)
        for version in range(1, 8):
            with self.subTest(version=version):
                self.stop_korvel()
                for file in self.file.parent.glob("zelvo.sqlite*"):
                    file.unlink()
                self.old_file(version)
                before = self.rows()

                self.assertEqual(len(self.call("recoverable_operations")), 3)
                self.assertEqual((self.columns(), self.sql(named)), (new, names))
                self.assertEqual(self.sql("PRAGMA integrity_check"), [("ok",)])
                self.assertEqual(self.sql("PRAGMA foreign_key_check"), [])
                self.assertEqual(self.sql("PRAGMA user_version"), [(8,)])
                after = self.rows()
                for table, rows in before.items():
                    self.assertEqual(rows, [{column: row[column] for column in old} for row, old in zip(after[table], rows)])
                self.assertEqual(self.sql("SELECT operation_id FROM zelvo_operations ORDER BY accepted_seq"),
                                 [("c",), ("a",), ("b",)])
                with self.assertRaisesRegex(sqlite3.IntegrityError, "accepted_seq must be positive"):
                    self.sql("UPDATE zelvo_operations SET accepted_seq = 0")
                # Before version 7, the database refused workspaces of this kind.
                self.accept("d", "t2", workspaceId="w2", workspaceKind="shared_local")
                self.assertEqual(self.runnable(), ["c", "a", "b", "d"])

    def test_a_file_that_cannot_be_used_is_not_changed(self):
        self.old_file(7, "UPDATE zelvo_threads SET workspace_id = 'gone'")
        self.assertEqual(self.refusal("recoverable_operations"), "工作区升级外键检查失败")
        self.assertEqual(self.sql("PRAGMA user_version"), [(7,)])
        self.sql("UPDATE zelvo_threads SET workspace_id = 'w1'")
        self.assertEqual(len(self.call("recoverable_operations")), 3)

        self.stop_korvel()
        for journal in "delete", "wal":
            self.sql(f"PRAGMA journal_mode = {journal}")
            self.sql("PRAGMA user_version = 9")
            before = hashlib.sha256(self.file.read_bytes()).digest()
            self.assertEqual(self.refusal("store_initialize"), "Zelvo 数据库版本 9 高于当前支持版本 8")
            self.stop_korvel()
            self.assertEqual(hashlib.sha256(self.file.read_bytes()).digest(), before)

    def test_a_full_disk_leaves_no_damaged_file(self):
        self.launch_prefix = ["sh", "-c", "trap '' XFSZ; exec \"$0\""]

        def limit_files(size):
            resource.prlimit(self.korvel.process.pid, resource.RLIMIT_FSIZE, (size, resource.RLIM_INFINITY))

        limit_files(0)
        self.assertRegex(self.refusal_of(self.call, "store_initialize"), "^配置 Zelvo 数据库失败：")
        limit_files(resource.RLIM_INFINITY)
        self.assertEqual(self.call("store_initialize"), {"schemaVersion": 8, "path": str(self.file)})

    def test_a_damaged_file_is_replaced_and_kept_under_another_name(self):
        def zero_tables(content):
            return content[:4096] + bytes(len(content) - 4096)

        for damage in (lambda content: b"", lambda content: b"x" * len(content), zero_tables):
            self.accept("a")
            self.stop_korvel()
            self.sql("PRAGMA wal_checkpoint(TRUNCATE)")
            damaged = damage(self.file.read_bytes())
            self.file.write_bytes(damaged)
            self.file.with_name("zelvo.sqlite-wal").write_text("the newest")
            self.assertEqual(self.call("recoverable_operations"), [])
            aside = self.file.with_name(self.korvel.wait_for("zelvo-store-damaged"))
            self.assertEqual(aside.read_bytes(), damaged)
            if not damaged:
                self.assertEqual(aside.with_name(aside.name + "-wal").read_text(), "the newest")
            self.assertEqual(self.call("store_initialize")["setAside"], aside.name)

    def damage(self, change):
        """Damages the database file. `change` gets the file's content and modifies it."""
        self.stop_korvel()
        self.sql("PRAGMA wal_checkpoint(TRUNCATE)")
        content = bytearray(self.file.read_bytes())
        change(content)
        self.file.write_bytes(content)

    def test_a_damaged_block_loses_only_its_own_rows(self):
        for thread in "old", "new":
            self.accept(thread, thread)
            for number in range(1, 61):
                payload = {"text": f"{thread} {number} {'x' * 200}"}
                self.call("append_timeline_event", input={"threadId": thread, "kind": "note", "payload": payload})

        def page(thread):
            return self.call("timeline_page", input={"threadId": thread, "limit": 100}, projects=[])

        before = page("old"), page("new")
        def destroy(content):
            content[block_with(content, b"old 30 ")] = bytes(4096)
        self.damage(destroy)

        self.assertEqual(page("new"), before[1])
        old = page("old")
        self.assertGreater(len(old["events"]), 40)
        self.assertNotIn("old 30", str(old))
        # Korvel has renumbered the remaining events without gaps. The new "epoch" makes phones request all of them
        # again.
        self.assertNotEqual(old["epoch"], before[0]["epoch"])
        self.assertEqual([event["seq"] for event in old["events"]], [*range(1, len(old["events"]) + 1)])
        self.assertEqual(self.runnable(), ["old", "new"])
        self.assertEqual(self.sql("PRAGMA integrity_check"), [("ok",)])
        aside = self.korvel.wait_for("zelvo-store-damaged")

        # SQLite doesn't notice damage within a text, so Korvel itself has to find the broken JSON.
        for thread, text in ("old", "{"), ("new", b"\xff"):
            self.accept(f"long {thread}", thread)
            self.sql("UPDATE zelvo_operations SET request_json = CAST(? AS TEXT) WHERE client_operation_id = ?",
                     text, f"long {thread}")
            self.assertEqual(self.runnable(), ["old", "new"])
            aside = self.korvel.wait_for("zelvo-store-damaged")
        self.stop_korvel()
        self.assertEqual(self.call("store_initialize")["setAside"], aside)

    def test_damage_that_sqlite_does_not_notice_is_found_at_the_start(self):
        self.accept("first")
        for number in range(100):
            self.call("append_timeline_event", input={
                "threadId": "t1", "kind": "note", "payload": {"text": f"note {number} {'x' * 200}"}})
        index, = self.sql("SELECT rootpage FROM sqlite_schema WHERE name = 'sqlite_autoindex_zelvo_operations_1'")[0]

        def hide(content):
            """Empties a part of an index, so that new messages wouldn't find their operation."""
            content[index * 4096 - 2048:index * 4096] = bytes(2048)

        def misplace(content):
            """Overwrites a block of rows with another block. The rows after it are still intact."""
            content[block_with(content, b"note 10 ")] = content[block_with(content, b"note 90 ")]

        for change in hide, misplace:
            self.damage(change)
            self.call("store_initialize")
            self.korvel.wait_for("zelvo-store-damaged")
            self.accept(change.__name__)
            self.assertGreater(len(self.events()), 80)


class Turns(StoreTest):
    def test_a_turn_is_stored_once_however_often_it_is_sent(self):
        turn = self.turn("c1", attachmentPaths=["/a", "/b"], model="m", codexThreadId="codex-1")
        first = self.call("accept_turn", input=turn)
        self.assertEqual(list(first), ["operationId", "clientOperationId", "deviceId", "threadId", "deliveryState",
                                       "effectState", "state", "codexTurnId", "createdAt", "updatedAt", "duplicate"])
        self.assertEqual([first[key] for key in ("deliveryState", "effectState", "state", "codexTurnId", "duplicate")],
                         ["accepted", "none", "queued", None, False])
        stored = self.content()
        again = self.call("accept_turn", input=turn | {"prompt": "another", "threadId": "t9"})
        self.assertEqual(again, first | {"duplicate": True})
        self.assertEqual(self.call("find_operation_by_client", deviceId="phone", clientOperationId="c1"), again)
        self.assertIsNone(self.call("find_operation_by_client", deviceId="phone ", clientOperationId="c1"))
        self.assertEqual(self.content(), stored)

        self.assertEqual(self.sql("SELECT manifest_json FROM zelvo_workspaces"), [(
            '{"kind":"shared_local","projectId":"p1","rootRef":"/code","version":1,"workspaceId":"w1"}',)])
        self.assertEqual(self.sql("SELECT request_json, accepted_seq FROM zelvo_operations"), [(
            '{"artifactIds":[],"attachmentPaths":["/a","/b"],"billingScopeId":"b1","effort":null,"model":"m",'
            '"prompt":"do c1"}', 1)])
        self.assertEqual(self.events(), [
            (1, "user.message", '{"artifactIds":[],"attachmentCount":2,"clientOperationId":"c1","text":"do c1"}')])
        self.assertEqual(self.sql("SELECT last_seq, state, owner, codex_thread_id FROM zelvo_threads"),
                         [(1, "queued", "idle", "codex-1")])
        self.assertNotEqual(self.accept("c1", deviceId="tablet"), first["operationId"])
        self.assertEqual(self.call("thread_execution_context", threadId="t1"), {
            "threadId": "t1", "codexThreadId": "codex-1", "runtimeCwd": "/code", "billingScopeId": "b1"})

    def test_a_turn_that_cannot_be_accepted_changes_nothing(self):
        self.accept("c1", codexThreadId="codex-1")
        prompt = "prompt 为空或超过本机安全上限"
        for changes, text in (
                ({"deviceId": " ", "threadId": ""}, "deviceId 非法"),
                ({"billingScopeId": "真" * 171}, "billingScopeId 非法"),
                ({"workspaceKind": "Shared_local"}, "workspaceKind 非法"),
                ({"prompt": "\u3000\n"}, prompt),
                ({"prompt": "x" * 1_000_000 + " "}, prompt),
                ({"workspaceId": "w2"}, "该 thread 已绑定另一工作区，必须先完成显式 Handoff"),
                ({"threadId": "t2", "codexThreadId": "codex-1"},
                 "登记 Zelvo thread 失败：UNIQUE constraint failed: zelvo_threads.codex_thread_id")):
            with self.subTest(text):
                self.assertEqual(self.refusal("accept_turn", input=self.turn("c2") | changes), text)
        self.accept("c2", prompt="x" * 1_000_000, deviceId=" " + "d" * 512)

    def test_turns_behind_a_failed_one_wait_for_the_user(self):
        first, second, third = (self.accept(name) for name in ("c1", "c2", "c3"))
        self.accept("other", "t2")
        self.assertEqual(self.call("claim_operation_for_run", operationId=first)["state"], "running")
        self.assertIsNone(self.call("claim_operation_for_run", operationId=first))
        self.report(first, "failed")
        self.assertEqual(self.sql("SELECT * FROM zelvo_queue_barriers"), [])

        self.report(first, "failed", "possible", codexTurnId="turn-1")
        self.assertEqual(self.runnable(), ["other"])
        self.assertEqual(self.call("diagnostics")["blockedQueues"], 1)
        resume = {"threadId": "t1", "blockerOperationId": first}
        self.assertEqual(self.refusal("resume_thread_queue", **resume | {"blockerOperationId": second}),
                         "会话阻塞状态已经变化，请先同步最新状态")
        self.assertEqual(self.refusal("resume_thread_queue", **resume | {"threadId": "t2"}), "此会话没有需要继续的后续任务")
        for _ in range(2):
            self.assertIsNone(self.call("resume_thread_queue", **resume))
        self.assertEqual(sorted(self.runnable()), ["c2", "c3", "other"])

        # After a failed turn, the next one waits for the user's decision. If the user sends a new turn instead, that
        # one runs, and the waiting one is cancelled.
        self.report(second, "indeterminate", "possible")
        self.accept("c4")
        self.assertEqual(sorted(self.runnable()), ["c4", "other"])
        self.assertEqual(self.sql("SELECT state FROM zelvo_operations WHERE operation_id=?", third), [("cancelled",)])
        self.assertEqual([event[:2] for event in self.events()][3:], [(4, "operation.cancelled"), (5, "user.message")])
        self.assertEqual(self.events()[3][2], '{"beforeEffect":true,"reasonCode":"superseded_by_new_turn"}')
        self.assertEqual(self.call("diagnostics")["blockedQueues"], 0)

    def test_an_operation_only_moves_forward(self):
        operation = self.accept("c1")
        back, final = "State 不允许倒退", "终态 operation 不允许隐式重新排队或改写"
        for state, effect, delivery, refused in (
                ("running", "none", "delivering", "delivery" + back),
                ("running", "none", "Accepted", "deliveryState 非法"),
                ("running", "some", "accepted", "effectState 非法"),
                ("over", "none", "accepted", "operation state 非法"),
                ("running", "possible", "delivered", None),
                ("running", "none", "delivered", "effect" + back),
                ("queued", "possible", "undelivered", None),
                ("succeeded", "confirmed", "delivered", None),
                ("running", "confirmed", "delivered", final),
                ("succeeded", "confirmed", "indeterminate", None)):
            with self.subTest(state=state, effect=effect, delivery=delivery):
                if refused:
                    report = {"operationId": operation, "deliveryState": delivery, "effectState": effect, "state": state}
                    self.assertEqual(self.refusal("transition_operation", input=report), refused)
                else:
                    self.assertEqual(self.report(operation, state, effect, delivery)["state"], state)
        self.assertEqual(self.report(operation, "succeeded", "confirmed", "delivered", codexTurnId="x")["codexTurnId"], "x")
        self.assertEqual(self.report(operation, "succeeded", "confirmed", "delivered")["codexTurnId"], "x")
        self.assertEqual(self.refusal("transition_operation", input={
            "operationId": "gone", "deliveryState": "queued", "effectState": "none", "state": "queued"}),
            "operation 不存在或读取失败：no such row")

        # A file from another version may contain a state that this one doesn't know.
        with contextlib.closing(sqlite3.connect(self.file, isolation_level=None)) as database:
            database.execute("PRAGMA ignore_check_constraints = ON")
            database.execute("UPDATE zelvo_operations SET delivery_state = 'lost'")
        known = self.call("find_operation_by_client", deviceId="phone", clientOperationId="c1")
        self.assertEqual(known["deliveryState"], "lost")
        self.assertEqual(self.refusal("transition_operation", input={
            "operationId": operation, "deliveryState": "delivered", "effectState": "confirmed", "state": "succeeded"}),
            "delivery" + back)

    def test_an_operation_contains_everything_that_its_turn_needs(self):
        self.accept("c1", model=" m ", effort=" ", artifactIds=["a", ""], codexThreadId="codex-1")
        (operation,) = self.call("dispatchable_operations")
        self.assertEqual(dict(list(operation.items())[11:]), {
            "prompt": "do c1", "artifactIds": ["a", ""], "attachmentPaths": [], "model": "m", "effort": None,
            "codexThreadId": "codex-1", "runtimeCwd": "/code", "workspaceId": "w1", "billingScopeId": "b1", "projectId": "p1"})
        for request, text in (('{"prompt":" "}', "operation request 缺少 prompt"),
                              ('{"prompt":"x"}', "operation request 缺少 billingScopeId")):
            self.sql("UPDATE zelvo_operations SET request_json = ?", request)
            self.assertIn(text, self.refusal("dispatchable_operations"))

    def test_a_threads_owner_changes_only_if_the_caller_knows_the_latest_one(self):
        self.accept("c1")
        self.assertEqual(self.call("ownership", threadId="t1"),
                         {"threadId": "t1", "owner": "idle", "generation": 0, "reasonCode": None})

        def change(owner, generation, reason="why"):
            return {"threadId": "t1", "expectedGeneration": generation, "owner": owner, "reasonCode": reason}

        for owner, generation, reason, outcome in (
                ("local_external", 0, "why", "owner_transition_not_allowed:idle->local_external"),
                ("zelvo", 0, " ", "非空闲 owner 必须带原因码"),
                ("idle", 0, "", "owner reasonCode 非法"),
                ("zelvo", 0, "x" * 129, "owner reasonCode 非法"),
                ("zelvo", -1, "why", "owner generation 非法"),
                ("me", 0, "why", "owner 非法"),
                ("zelvo", 0, "why", ("zelvo", 1, None)),
                ("zelvo", 0, "why", "owner_generation_conflict"),
                ("zelvo", 1, "why", ("zelvo", 1, None)),
                ("unknown", 1, " why", ("unknown", 2, " why")),
                ("zelvo", 2, "why", "owner_transition_not_allowed:unknown->zelvo"),
                ("local_external", 2, "why", ("local_external", 3, "why")),
                ("idle", 3, None, ("idle", 4, None))):
            with self.subTest(owner=owner, generation=generation, reason=reason):
                if isinstance(outcome, str):
                    self.assertEqual(self.refusal("transition_ownership", input=change(owner, generation, reason)), outcome)
                else:
                    record = self.call("transition_ownership", input=change(owner, generation, reason))
                    self.assertEqual((record["owner"], record["generation"], record["reasonCode"]), outcome)


class Conversation(StoreTest):
    def append(self, text="", **changes):
        return self.call("append_timeline_event",
                         input={"threadId": "t1", "kind": "note", "payload": {"text": text}} | changes)

    def page(self, projects=(), **position):
        return self.call("timeline_page", input={"threadId": "t1"} | position, projects=list(projects))

    def test_a_phone_gets_the_events_that_it_lacks(self):
        operation = self.accept("c1")
        event = self.append("a", operationId=operation)
        self.assertEqual((event["seq"], event["operationId"], event["payload"]), (2, operation, {"text": "a"}))
        self.sql("INSERT INTO zelvo_timeline_events WITH RECURSIVE n(i) AS (SELECT 3 UNION SELECT i + 1 FROM n WHERE i < 102)"
                 " SELECT 't1', ?, i, NULL, 'note-' || i, '{\"text\":' || i || '}', 1 FROM n", event["epoch"])
        self.sql("UPDATE zelvo_threads SET last_seq = 102")
        self.assertEqual(self.call("timeline_event_for_operation", operationId=operation, kind="note"), event)
        self.assertIsNone(self.call("timeline_event_for_operation", operationId=operation, kind="other"))

        epoch = event["epoch"]
        for position, verdict, start, end, newer in (
                ({}, "ok", 1, 100, True),
                ({"afterSeq": 2, "epoch": epoch}, "ok", 3, 102, False),
                ({"afterSeq": 102}, "ok", 102, 102, False),
                ({"afterSeq": 103, "limit": 0}, "gap", 1, 1, True),
                ({"afterSeq": 50, "epoch": "old", "limit": 600}, "epoch_changed", 1, 102, False),
                ({"afterSeq": 1, "maxBytes": 0}, "ok", 2, 8, True)):
            with self.subTest(position):
                page = self.page(**position)
                self.assertEqual([page[key] for key in ("epoch", "verdict", "startSeq", "endSeq", "hasNewer")],
                                 [epoch, verdict, start, end, newer])
                self.assertEqual([event["seq"] for event in page["events"]],
                                 [] if position == {"afterSeq": 102} else list(range(start, end + 1)))
        self.append("x" * 5000)
        self.append()
        self.assertEqual([event["seq"] for event in self.page(afterSeq=102, maxBytes=1024)["events"]], [103])

        for changes, text in (({"payload": []}, "timeline payload 必须是对象"),
                              ({"kind": " "}, "timeline kind 非法"),
                              ({"threadId": "gone"}, "thread 不存在或读取失败：no such row"),
                              ({"operationId": "gone"}, "写入 timeline event 失败：FOREIGN KEY constraint failed")):
            note = {"threadId": "t1", "kind": "note", "payload": {}}
            self.assertEqual(self.refusal("append_timeline_event", input=note | changes), text)
        self.assertEqual(self.refusal("timeline_page", input={"threadId": "t1", "afterSeq": -1}, projects=[]),
                         "afterSeq 不能小于 0")

    def test_phones_get_handles_for_local_files_and_only_in_allowed_projects(self):
        project = self.home / "project"
        picture = self.write("project/a.png", "\x89PNG")
        picture.write_bytes(b"\x89PNG\r\n\x1a\n")
        secret = self.write("secret.png", "x")
        self.codex_home.mkdir()
        with contextlib.closing(sqlite3.connect(self.codex_home / "state_5.sqlite")) as codex:
            codex.execute("CREATE TABLE threads (id, title, cwd, rollout_path, updated_at, source)")
            codex.execute("INSERT INTO threads VALUES ('codex-1', 't', ?, '/r', 1, 'cli')", (str(project),))
            codex.commit()
        self.accept("c1", codexThreadId="codex-1")
        self.append(payload={"mediaLocal": [str(picture), 5, str(secret)], "media": "old"})
        self.append(payload={"mediaLocal": str(picture), "text": "x"})

        def payloads(*projects):
            return [event["payload"] for event in self.page(projects, afterSeq=1)["events"]]

        shown, plain = payloads({"id": "p", "path": str(project)})
        ((media,), *others) = shown.values()
        self.assertEqual((list(shown), media["name"], media["mime"]), (["media"], "a.png", "image/png"))
        self.assertEqual(plain, {"text": "x"})
        self.assertEqual(payloads({"id": "p", "path": "/elsewhere"}), [{"media": "old"}, {"text": "x"}])

    def test_an_approval_is_decided_once_and_within_a_day(self):
        operation = self.accept("c1")
        ask = {"approvalId": "a1", "operationId": operation, "request": {"b": 1, "a": "真"}, "expiresAt": now_ms() + DAY - 5000}
        self.assertEqual(self.refusal("create_approval", input=ask), "operation 当前状态不允许创建审批")
        self.call("claim_operation_for_run", operationId=operation)
        for changes, text in (({"request": []}, "审批请求必须是对象"),
                              ({"expiresAt": now_ms() - 1}, "审批过期时间非法"),
                              ({"expiresAt": now_ms() + DAY + 60_000}, "审批过期时间非法"),
                              ({"operationId": "gone"}, "审批对应 operation 不存在：no such row")):
            self.assertEqual(self.refusal("create_approval", input=ask | changes), text)

        asked = self.call("create_approval", input=ask)
        self.assertEqual((asked["threadId"], asked["state"], asked["request"], asked["decision"]),
                         ("t1", "pending", ask["request"], None))
        self.assertIn("持久化审批请求失败：", self.refusal("create_approval", input=ask))
        self.assertEqual(self.refusal("resolve_approval", approvalId="a1", decision="Approved"), "审批决定非法")
        approved = self.call("resolve_approval", approvalId="a1", decision="approved")
        self.assertEqual((approved["state"], approved["decision"]), ("approved", {"decision": "approved"}))
        self.assertEqual(self.call("resolve_approval", approvalId="a1", decision="approved"), approved)
        self.assertEqual(self.call("expire_approval", approvalId="a1"), approved)
        self.assertEqual(self.refusal("resolve_approval", approvalId="a1", decision="denied"), "审批已经处理或过期")

        # If the user answers a request for approval too late, the answer is refused and the request expires.
        self.call("create_approval", input=ask | {"approvalId": "a2"})
        self.sql("UPDATE zelvo_approvals SET expires_at = ? WHERE approval_id = 'a2'", now_ms())
        with self.assertRaisesRegex(Refused, "^审批已经过期$"):
            self.call("resolve_approval", approvalId="a2", decision="denied")
        self.assertEqual(self.call("expire_approval", approvalId="a2")["state"], "expired")

    def test_a_notification_is_retried_until_it_was_delivered(self):
        target = self.call("notification_target", operationId=self.accept("c1"))
        self.assertEqual(self.call("notification_target", operationId=self.accept("c2")), target)
        self.assertEqual((target["phoneDeviceId"], target["threadId"]), ("phone", "t1"))
        self.assertNotIn("t1", target["opaqueThreadToken"])

        def notify(number, **changes):
            return {"notificationId": f"n{number}", "deviceId": "phone", "eventType": "turn_completed",
                    "opaqueThreadToken": target["opaqueThreadToken"], "dedupeKey": f"k{number}"} | changes

        first = self.call("enqueue_notification", input=notify(1))
        self.assertEqual(self.call("enqueue_notification", input=notify(2, dedupeKey="k1")), first)
        self.assertEqual(self.refusal("enqueue_notification", input=notify(2, opaqueThreadToken=" ")), "threadToken 非法")
        self.assertEqual(self.refusal("enqueue_notification", input=notify(2, eventType="x")), "通知类型非法")
        self.assertEqual(self.refusal("complete_notification", notificationId="n1"), "通知不存在或当前不可完成")

        for attempts, pause in ((1, 2), (2, 4), (8, 256), (9, 256)):
            self.sql("UPDATE zelvo_notification_outbox SET available_at = 0, attempts = ?", attempts - 1)
            (claimed,) = self.call("claim_notifications")
            self.assertEqual((claimed["state"], claimed["attempts"]), ("sending", attempts))
            self.assertEqual(self.call("claim_notifications"), [])
            self.call("fail_notification", notificationId="n1")
            self.assertEqual(self.sql("SELECT available_at - updated_at, state FROM zelvo_notification_outbox"),
                             [(pause * 1000, "failed")])
        self.assertEqual(self.refusal("fail_notification", notificationId="n1"), "读取通知重试次数失败：no such row")

        self.sql("UPDATE zelvo_notification_outbox SET available_at = 5, created_at = 5, state = 'pending'")
        self.sql("INSERT INTO zelvo_notification_outbox"
                 " WITH RECURSIVE n(i) AS (SELECT 2 UNION SELECT i + 1 FROM n WHERE i < 59)"
                 " SELECT 'n' || i, 'phone', 'turn_completed', 't', 'k' || i, 'pending', 0, 5, 5, 5 FROM n")
        self.sql("UPDATE zelvo_notification_outbox SET available_at = 4 WHERE notification_id = 'n7'")
        claim = lambda **limit: [notification["notificationId"] for notification in self.call("claim_notifications", **limit)]
        self.assertEqual(claim(limit=0), ["n7"])
        self.assertEqual(claim(limit=2), ["n1", "n10"])
        self.assertEqual(len(claim(limit=51)), 50)
        for _ in range(2):
            self.assertIsNone(self.call("complete_notification", notificationId="n7"))


class Upkeep(StoreTest):
    def test_a_restart_settles_everything_that_was_interrupted(self):
        first, second, third = (self.accept(name) for name in ("c1", "c2", "c3"))
        for operation in first, second:
            self.call("claim_operation_for_run", operationId=operation)
        self.call("create_approval", input={
            "approvalId": "a1", "operationId": first, "request": {}, "expiresAt": now_ms() + 60_000})
        self.call("transition_ownership", input={
            "threadId": "t1", "expectedGeneration": 0, "owner": "zelvo", "reasonCode": "run"})
        self.call("enqueue_notification", input={"notificationId": "n1", "deviceId": "phone", "eventType": "turn_completed",
                                                 "opaqueThreadToken": "x", "dedupeKey": "k"})
        self.call("claim_notifications")
        self.stop_korvel()

        self.assertEqual(self.call("reconcile_after_restart"), 2)
        settled = self.content()
        self.assertEqual(self.call("reconcile_after_restart"), 0)
        self.assertEqual(self.content(), settled)
        self.assertEqual(self.sql("SELECT delivery_state, effect_state, state FROM zelvo_operations ORDER BY accepted_seq"),
                         [("indeterminate", "possible", "indeterminate")] * 2 + [("accepted", "none", "queued")])
        self.assertEqual(self.sql("SELECT blocker_operation_id, blocked_until_seq FROM zelvo_queue_barriers"), [(second, 3)])
        self.assertEqual(self.events()[3:], [
            (seq, "operation.indeterminate", '{"reasonCode":"desktop_restarted_while_effect_possible"}') for seq in (4, 5)])
        self.assertEqual(self.call("ownership", threadId="t1"), {
            "threadId": "t1", "owner": "unknown", "generation": 2, "reasonCode": "desktop_restarted_before_writer_release"})
        self.assertEqual(self.sql("SELECT state FROM zelvo_approvals"), [("expired",)])
        self.assertEqual(self.sql("SELECT state, attempts FROM zelvo_notification_outbox"), [("pending", 1)])
        self.assertEqual(self.runnable(), [])
        self.assertEqual([operation["operationId"] for operation in self.call("recoverable_operations")],
                         [first, second, third])

    def test_cleaning_up_deletes_only_old_threads_that_have_ended(self):
        artifacts = self.data / "zelvo/artifacts"
        now = now_ms()
        for thread in ("old", "new", "owned", "open", "asked", "held", "empty"):
            done = self.accept(thread, thread)
            self.report(done, "running")
            self.report(done, "cancelled")
            self.sql("INSERT INTO zelvo_artifacts VALUES (?, ?, ?, 'generated_image', ?, 'x', 'image/png', 1, 'd', 1)",
                     thread, thread, done, str(artifacts / f"{thread}.png"))
        self.sql("INSERT INTO zelvo_queue_barriers VALUES ('old', (SELECT operation_id FROM zelvo_operations"
                 " WHERE thread_id = 'old'), 'resumed', 1, 1)")
        self.sql("INSERT INTO zelvo_queue_barriers VALUES ('held', (SELECT operation_id FROM zelvo_operations"
                 " WHERE thread_id = 'held'), 'blocked', 1, 1)")
        self.sql("INSERT INTO zelvo_approvals SELECT 'a1', operation_id, 'pending', '{}', NULL, 1, 1, 1"
                 " FROM zelvo_operations WHERE thread_id = 'asked'")
        self.accept("still", "open")
        self.sql("UPDATE zelvo_threads SET updated_at = ?", now - 90 * DAY - 1)
        self.sql("UPDATE zelvo_threads SET updated_at = ? WHERE thread_id = 'new'", now - 90 * DAY + 60_000)
        self.sql("UPDATE zelvo_threads SET owner = 'unknown' WHERE thread_id = 'owned'")
        self.sql("DELETE FROM zelvo_operations WHERE thread_id = 'empty'")
        for name, age, state in (("a", 31, "delivered"), ("b", 29, "delivered"), ("c", 99, "failed")):
            self.sql("INSERT INTO zelvo_notification_outbox VALUES (?, 'd', 'turn_completed', 't', ?, ?, 0, 1, 1, ?)",
                     name, name, state, now - age * DAY)
        # After the home folder was renamed, the database has an old path for "new.png". The picture must still be kept.
        self.sql("UPDATE zelvo_artifacts SET local_locator = '/before/artifacts/new.png' WHERE thread_id = 'new'")
        (artifacts / "folder").mkdir(parents=True)
        for name, age in (("old.png", 99), ("new.png", 99), ("lost.png", 8), ("fresh.png", 6), ("folder/in.png", 99)):
            (artifacts / name).write_text("x")
            os.utime(artifacts / name, (time.time() - age * 86400,) * 2)

        self.assertEqual(self.call("store_cleanup"), {
            "threads": 1, "notifications": 1, "artifactFiles": 1, "orphanFiles": 1, "failedFiles": 0})
        self.assertEqual([thread for thread, in self.sql("SELECT thread_id FROM zelvo_threads ORDER BY 1")],
                         ["asked", "empty", "held", "new", "open", "owned"])
        self.assertEqual(self.events("old"), [])
        self.assertEqual(sorted(file.name for file in artifacts.rglob("*")), ["folder", "fresh.png", "in.png", "new.png"])
        self.assertEqual(self.sql("PRAGMA foreign_key_check"), [])

        report = self.call("diagnostics")
        self.assertEqual(report["databaseBytes"], self.file.stat().st_size)
        self.assertGreater(report["walBytes"], 0)
        self.assertEqual({key: value for key, value in report.items() if not key.endswith("Bytes")}, {
            "schemaVersion": 8, "integrity": "ok", "threadCount": 6, "operationStates": {"cancelled": 5, "queued": 1},
            "ownershipStates": {"idle": 5, "unknown": 1}, "notificationStates": {"delivered": 1, "failed": 1},
            "pendingApprovals": 1, "blockedQueues": 0})

    def test_a_wrong_clock_deletes_nothing(self):
        def set_clock(days):
            """Simulates another date. The times in the database are changed, since the clock must stay as it is."""
            for table in "zelvo_threads", "zelvo_operations":
                self.sql(f"UPDATE {table} SET created_at = created_at - ?1, updated_at = updated_at - ?1", days * DAY)

        def work(thread):
            operation = self.accept(thread, thread)
            self.report(operation, "running")
            self.report(operation, "succeeded")
            self.call("transition_ownership", input={
                "threadId": thread, "expectedGeneration": 0, "owner": "zelvo", "reasonCode": "run"})
            self.call("transition_ownership", input={"threadId": thread, "expectedGeneration": 1, "owner": "idle"})

        work("before")
        for days in 91, -365:
            set_clock(days)
            self.assertEqual(self.call("store_cleanup")["threads"], 0)
            work(f"{days} days ahead")
            set_clock(-days)
            self.assertEqual(self.call("store_cleanup")["threads"], 0)

    def test_waits_for_another_program_that_writes(self):
        self.accept("c1")
        with contextlib.closing(sqlite3.connect(self.file, isolation_level=None)) as other:
            other.execute("BEGIN IMMEDIATE")
            waiting = self.korvel.start("zelvo_accept_turn", input=self.turn("c2"))
            time.sleep(0.2)
            other.execute("UPDATE zelvo_threads SET state = 'seen'")
            other.execute("COMMIT")
            self.assertEqual(waiting.result()["state"], "queued")
        self.assertEqual(self.sql("SELECT state, last_seq FROM zelvo_threads"), [("queued", 2)])


class Kills(StoreTest):
    """Kills the program at random moments. KORVEL_KILLS=300 does so 300 times; a failure names its random seed."""

    steps = ["queued", "running", "waiting_approval", "failed"]

    def work_until_killed(self, round, reached):
        """Stores turns until the program is killed. Notes in `reached` which state of each turn was confirmed."""
        killer = threading.Timer(random.expovariate(50), self.korvel.process.kill)
        killer.start()
        with contextlib.suppress(AssertionError, BrokenPipeError):
            for number in itertools.count():
                name = f"{round}-{number}"
                reached[name] = None
                operation = self.accept(name, f"t{number % 3}")
                reached[name] = "queued"
                self.call("claim_operation_for_run", operationId=operation)
                reached[name] = "running"
                self.accept(f"behind {name}", f"t{number % 3}")
                for step in self.steps[2:]:
                    self.report(operation, step, "possible")
                    reached[name] = step
        killer.join()
        self.korvel.process.wait()
        self.stop_korvel()

    def check_store(self, reached):
        self.assertEqual(self.sql("PRAGMA integrity_check"), [("ok",)])
        self.assertEqual(self.sql("PRAGMA foreign_key_check"), [])
        self.assertEqual(self.sql("""SELECT thread_id FROM zelvo_threads t WHERE last_seq <> (
            SELECT count(*) FROM zelvo_timeline_events e WHERE e.thread_id = t.thread_id)"""), [])
        self.assertEqual(self.sql("""SELECT client_operation_id FROM zelvo_operations o WHERE 1 <> (SELECT count(*)
            FROM zelvo_timeline_events e WHERE e.operation_id = o.operation_id AND kind = 'user.message')"""), [])
        stored = dict(self.sql("SELECT client_operation_id, state FROM zelvo_operations"))
        for name, answered in reached.items():
            # A killed Korvel may have stored one more state than it has reported, so accept both states.
            at_least = -1 if answered is None else self.steps.index(answered)
            done = self.steps.index(stored[name]) if name in stored else -1
            self.assertIn(done, (at_least, at_least + 1), name)

    def test_a_killed_program_neither_loses_nor_repeats_a_turn(self):
        seed = random.randrange(10**9)
        random.seed(seed)
        for round in range(int(os.environ.get("KORVEL_KILLS", 5))):
            with self.subTest(round=round, seed=seed):
                self.call("store_initialize")
                reached = {}
                self.work_until_killed(round, reached)
                self.check_store(reached)

                self.call("reconcile_after_restart")
                open_states = self.sql("SELECT DISTINCT state FROM zelvo_operations WHERE state NOT IN"
                                       " ('queued', 'cancelled', 'indeterminate', 'failed')")
                self.assertEqual(open_states, [])
                unanswered = list(reached)[-1]
                self.assertEqual(self.accept(unanswered, "t0"), self.accept(unanswered, "t0"))


if __name__ == "__main__":
    unittest.main()
