import contextlib
import hashlib
import json
import sqlite3
import subprocess
import unittest

from korvel import KorvelTest


class Workspace(KorvelTest):
    """The folder in which a conversation works, and the folder's Git branch."""

    def setUp(self):
        super().setUp()
        self.home = self.home.resolve()
        self.project = self.home / "code"
        (self.project / "part").mkdir(parents=True)
        (self.home / "link").symlink_to(self.project)
        (self.home / "code-2").mkdir()

    def prepare(self, thread="t1", project="p1", path=None, **more):
        return self.korvel.call("zelvo_prepare_workspace", input={
            "threadId": thread, "projectId": project, "projectPath": str(path or self.project), **more})

    def git(self, project="p1", path=None, **more):
        return self.korvel.call("zelvo_git", input={
            "projectId": project, "projectPath": str(path or self.project), **more})

    def run_git(self, folder, *arguments):
        subprocess.run(["git", "-c", "user.name=a", "-c", "user.email=a@example.com", *arguments],
                       cwd=folder, check=True, capture_output=True)

    def bind(self, thread, workspace):
        """Stores where a conversation works, as its first turn does."""
        self.korvel.call("zelvo_accept_turn", input={
            "clientOperationId": thread, "deviceId": "phone", "threadId": thread, "billingScopeId": "b", "prompt": "x",
            "projectId": workspace["projectId"], "workspaceId": workspace["workspaceId"],
            "workspaceKind": workspace["kind"], "rootRef": workspace["rootRef"], "runtimeCwd": workspace["runtimeCwd"]})

    def change_store(self, statement, *values):
        with contextlib.closing(sqlite3.connect(self.data / "zelvo/zelvo.sqlite")) as database, database:
            database.execute(statement, values)

    def test_new_conversations_work_in_the_project_a_codex_thread_or_a_folder_of_their_own(self):
        first = self.prepare()
        digest = hashlib.sha256(f"p1\0{self.project}".encode()).hexdigest()
        self.assertEqual(first, {
            "workspaceId": "zelvo-local-" + digest[:24], "projectId": "p1", "kind": "shared_local",
            "rootRef": str(self.project), "repoFingerprint": None, "runtimeCwd": str(self.project),
            "manifestPath": str(self.data / "zelvo/local" / digest), "baseCommit": None, "snapshotFiles": 0,
            "snapshotBytes": 0, "reused": True})
        self.assertEqual(self.prepare("t2", path=self.home / "link"), first)
        self.assertEqual(self.korvel.call("zelvo_prepare_workspace", input=["t1", "p1", str(self.project)]), first)
        self.assertNotEqual(self.prepare(project="p2")["workspaceId"], first["workspaceId"])
        scratch = self.prepare(path=f" {self.home}/Documents/Codex ", project="zelvo.scratch", scratch=True)
        self.assertRegex(scratch["rootRef"], rf"^{self.home}/Documents/Codex/\d{{4}}-\d\d-\d\d/zelvo-[0-9a-f]{{12}}$")
        for arguments, text in (({"thread": " "}, "threadId 非法"), ({"project": "p" * 513}, "projectId 非法"),
                                ({"path": self.home / "none"}, "项目文件夹无法访问：文件或文件夹不存在"),
                                ({"path": "/dev/null"}, "所选项目不是文件夹")):
            self.assertEqual(self.refusal_of(self.prepare, **arguments), text)

        (self.project / "out").symlink_to(self.home)
        self.codex_home.mkdir()
        with contextlib.closing(sqlite3.connect(self.codex_home / "state_5.sqlite")) as database, database:
            database.execute("CREATE TABLE threads (id, title, cwd, rollout_path, updated_at, archived)")
            for id, cwd in (("in", "code/part"), ("out", "code/out"), ("beside", "code-2")):
                database.execute("INSERT INTO threads VALUES (?, 't', ?, '/r', 1, 0)", (id, str(self.home / cwd)))
        self.assertEqual(self.prepare(codexThreadId="in", scratch=True)["rootRef"], str(self.project / "part"))
        self.assertEqual(self.refusal_of(self.prepare, codexThreadId="out"), "会话工作目录不属于所选项目")
        for thread in "beside", "":
            self.assertEqual(self.refusal_of(self.prepare, codexThreadId=thread), "这条本机会话当前无法访问")

    def test_a_conversation_stays_where_it_began(self):
        workspace = self.prepare()
        self.bind("t1", workspace)
        self.assertEqual(self.prepare(path=self.home, scratch=True), workspace | {"manifestPath": ""})
        self.assertEqual(self.refusal_of(self.prepare, project="p2"), "这条会话不属于所选项目")
        self.assertEqual(self.refusal_of(self.prepare, path=self.project / "part"), "会话工作目录不属于所选项目")

    def test_an_old_copy_of_a_repository_is_used_only_with_its_ownership_record(self):
        fingerprint = "AB" * 20
        folder = self.data / "zelvo/worktrees" / fingerprint[:24] / hashlib.sha256(b"t1").hexdigest()[:24]
        (folder / "tree").mkdir(parents=True)
        record = {"version": 1, "owner": "korvel.zelvo", "ownershipToken": "", "workspaceId": "w", "threadId": "t1",
                  "projectId": "p1", "originalProjectPath": str(self.home / "link"), "repoRoot": "",
                  "repoFingerprint": fingerprint, "runtimeCwd": str(folder / "tree"), "worktreeRoot": "",
                  "baseCommit": "", "snapshotFiles": 0, "snapshotBytes": 0, "createdAt": 0}
        self.bind("t1", {"projectId": "p1", "workspaceId": "w", "kind": "managed_worktree",
                         "rootRef": str(self.project), "runtimeCwd": str(folder / "tree")})
        self.assertEqual(self.refusal_of(self.prepare), "旧工作区缺少仓库标识")
        for wrong in fingerprint[:23], "g" * 24:
            self.change_store("UPDATE zelvo_workspaces SET repo_fingerprint=?", wrong)
            self.assertEqual(self.refusal_of(self.prepare), "旧工作区标识无效")
        self.change_store("UPDATE zelvo_workspaces SET repo_fingerprint=?", fingerprint)
        self.assertEqual(self.refusal_of(self.prepare), "读取旧工作区凭据失败：文件或文件夹不存在")

        def write_record(**changes):
            (folder / "ownership.json").write_text(json.dumps(record | changes))
        write_record()
        self.assertEqual(self.prepare()["runtimeCwd"], str(folder / "tree"))
        for changes in ({"version": 2}, {"owner": "x"}, {"threadId": "t2"}, {"runtimeCwd": str(self.project)},
                        {"originalProjectPath": str(self.home)}):
            write_record(**changes)
            self.assertEqual(self.refusal_of(self.prepare), "旧工作区与会话不匹配，已保留原文件并停止操作")
        del record["createdAt"]
        write_record()
        self.assertRegex(self.refusal_of(self.prepare), "^旧工作区凭据无效：missing field `createdAt`")

        # The user can change the branch of this old copy of a repository, although it isn't in the project's folder.
        record["createdAt"] = 0
        write_record()
        self.run_git(folder / "tree", "init", "-b", "main")
        state = self.git(threadId="t1")
        self.assertTrue(state["legacyWorkspace"] and state["currentBranch"] == "main")
        changed = self.git(threadId="t1", branch="new", create=True, expectedRevision=state["revision"])
        self.assertEqual(changed["currentBranch"], "new")

    def test_a_branch_changes_only_where_the_whole_repository_is_open(self):
        self.run_git(self.project, "init", "-b", "main")
        self.run_git(self.project, "commit", "--allow-empty", "-m", "1")
        self.bind("t1", self.prepare(path=self.project / "part"))
        self.change_store("UPDATE zelvo_threads SET codex_thread_id='c1'")
        whole = self.git()
        self.assertNotIn("changeBlockedReason", whole)
        for thread in {"threadId": "t1"}, {"codexThreadId": "c1"}, {}:
            part = self.git(path=self.project / "part", **thread)
            self.assertEqual(part["changeBlockedReason"], "请先在电脑端授权完整仓库目录，再切换或创建分支。")
            self.assertEqual(self.refusal_of(self.git, path=self.project / "part", branch="new", create=True,
                                          expectedRevision=part["revision"], **thread), "git_root_not_authorized")
        self.assertEqual(self.refusal_of(self.git, branch="new", create=True), "git_state_changed")
        state = self.git(branch="new", create=True, expectedRevision=whole["revision"])
        self.assertEqual((state["currentBranch"], state["branches"]), ("new", ["main", "new"]))
        self.assertEqual(self.git(project="zelvo.scratch", branch="main")["isRepository"], False)
        self.assertEqual(self.refusal_of(self.git, threadId="t1", codexThreadId="c1"), "git_invalid_scope")
        self.assertEqual(self.refusal_of(self.git, threadId="t2"), "git_thread_unavailable")
        self.assertEqual(self.refusal_of(self.git, path="/none"), "git_directory_unavailable")


if __name__ == "__main__":
    unittest.main()
