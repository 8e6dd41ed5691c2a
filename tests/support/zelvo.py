"""Tests of Zelvo's threads and their store."""

import contextlib
import sqlite3

from korvel import KorvelTest


class StoreTest(KorvelTest):
    """Checks the database with SQLite itself, while the application has the file open."""

    def setUp(self):
        super().setUp()
        self.file = self.data / "zelvo/zelvo.sqlite"

    def sql(self, statement, *values):
        with contextlib.closing(sqlite3.connect(self.file, isolation_level=None)) as database:
            database.execute("PRAGMA foreign_keys = ON")
            return database.execute(statement, values).fetchall()

    def content(self):
        """Returns all rows of all tables."""
        return {table: self.sql(f"SELECT * FROM {table} ORDER BY 1, 2, 3")
                for table, in self.sql("SELECT name FROM sqlite_master WHERE type='table' ORDER BY 1")}

    def call(self, command, /, **arguments):
        return self.korvel.call("zelvo_" + command, **arguments)

    def refusal(self, command, /, **arguments):
        """Makes a call that must fail and change nothing. Returns the text of the error."""
        before = self.content()
        refusal = self.refusal_of(self.call, command, **arguments)
        self.assertEqual(self.content(), before)
        return refusal

    def turn(self, client, thread="t1", **changes):
        return {"clientOperationId": client, "deviceId": "phone", "threadId": thread, "projectId": "p1",
                "workspaceId": "w1", "workspaceKind": "shared_local", "rootRef": "/code", "runtimeCwd": "/code",
                "billingScopeId": "b1", "prompt": f"do {client}"} | changes

    def accept(self, client, thread="t1", **changes):
        return self.call("accept_turn", input=self.turn(client, thread, **changes))["operationId"]

    def report(self, operation, state, effect="none", delivery="accepted", **more):
        report = {"operationId": operation, "deliveryState": delivery, "effectState": effect, "state": state}
        return self.call("transition_operation", input=report | more)

    def runnable(self):
        return [operation["clientOperationId"] for operation in self.call("dispatchable_operations")]

    def events(self, thread="t1"):
        return self.sql("SELECT seq, kind, payload_json FROM zelvo_timeline_events WHERE thread_id=? ORDER BY seq", thread)


class ProjectTest(StoreTest):
    """Tests with a project folder, which is the working folder of Codex's threads."""

    def setUp(self):
        super().setUp()
        self.work = self.home.resolve() / "100% 工作"
        self.work.mkdir()
        self.projects = [{"id": "p1", "path": str(self.work)}]

    def adoption(self, codex_thread, thread="t1", **changes):
        return {"threadId": thread, "codexThreadId": codex_thread, "projectId": "p1", "workspaceId": "w1",
                "workspaceKind": "shared_local", "rootRef": str(self.work), "runtimeCwd": str(self.work),
                "projects": self.projects} | changes

    def adopt(self, codex_thread, thread="t1", **changes):
        return self.call("adopt_codex_thread", input=self.adoption(codex_thread, thread, **changes))
