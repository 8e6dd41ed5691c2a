/*
 * Writes and reads the rows that tie a thread to its project and folder. put_workspace and
 * add_thread store the two rows, and workspace_for_thread joins them again through the thread's
 * workspace_id. A thread whose workspace has no row therefore looks as if it didn't exist. Texts
 * passed as `step` go to the store with the statement, so each caller can name its own step.
 */
#include "commands/zelvo/zelvo_store/workspaces.h"

#include "base/crypto.h"

namespace desktop_lib::commands::zelvo_store {

void add_thread(const Store& store, std::string_view step, const NewThread& thread,
                std::int64_t now) {
    // Each thread gets a new random epoch. `now` becomes only created_at, while updated_at, from
    // which clean_up judges a thread's age, comes from newest_thread_time.
    store.run(step,
              "INSERT INTO zelvo_threads (thread_id, codex_thread_id, workspace_id, owner,"
              " owner_generation, epoch, last_seq, state, runtime_cwd, created_at, updated_at)"
              " VALUES (?1, ?2, ?3, 'idle', 0, ?4, 0, 'idle', ?5, ?6, ?7)",
              {thread.id, thread.codex_thread_id, thread.workspace_id, crypto::new_uuid(),
               thread.runtime_cwd, now, newest_thread_time(store)});
}

void check_workspace_kind(const std::string& kind) {
    // The comparison is exact, including case. put_workspace stores whatever kind it gets, so call
    // this first for a kind that comes from outside.
    if (kind != "managed_worktree" && kind != "shared_non_git" && kind != "shared_local") {
        throw Failure("workspaceKind 非法");
    }
}

void put_workspace(const Store& store, std::string_view step, const Workspace& workspace,
                   std::int64_t now) {
    const auto manifest = json::write(json::Object{
        {"kind", workspace.kind},
        {"projectId", workspace.project_id},
        {"rootRef", workspace.root_ref},
        {"version", 1},
        {"workspaceId", workspace.id},
    });
    // The first row wins: if "w1" is stored with root "/a" and comes again with "/b", it keeps
    // "/a" and its old manifest, and only updated_at moves to `now`.
    store.run(step,
              "INSERT INTO zelvo_workspaces (workspace_id, project_id, kind, root_ref,"
              " repo_fingerprint, state, manifest_json, created_at, updated_at)"
              " VALUES (?1, ?2, ?3, ?4, ?5, 'ready', ?6, ?7, ?7)"
              " ON CONFLICT(workspace_id) DO UPDATE SET updated_at=excluded.updated_at",
              {workspace.id, workspace.project_id, workspace.kind, workspace.root_ref,
               workspace.repo_fingerprint, manifest, now});
}

std::optional<BoundWorkspace> workspace_for_thread(const Store& store, const std::string& thread_id,
                                                   const std::string& project_id) {
    check_id("threadId", thread_id);
    // This query comes first because it can tell an unknown thread, which is a normal result, from
    // one in another project, which is an error.
    const auto place = store.find<std::string, std::string>(
        "读取会话工作目录失败",
        "SELECT w.project_id, t.runtime_cwd FROM zelvo_threads t"
        " JOIN zelvo_workspaces w ON w.workspace_id=t.workspace_id WHERE t.thread_id=?1",
        {thread_id});
    if (!place) return {};
    const auto& [thread_project, runtime_cwd] = *place;
    if (thread_project != project_id) throw Failure("这条会话不属于所选项目");

    auto [id, kind, root, fingerprint] =
        store.get<std::string, std::string, std::string, std::optional<std::string>>(
            "读取已绑定工作区失败",
            "SELECT w.workspace_id, w.kind, w.root_ref, w.repo_fingerprint FROM zelvo_threads t"
            " JOIN zelvo_workspaces w ON w.workspace_id=t.workspace_id WHERE t.thread_id=?1",
            {thread_id});
    // The caller's project_id can stand in for the stored one, because they were just found equal.
    return BoundWorkspace{{id, project_id, kind, root, fingerprint}, runtime_cwd};
}

}  // namespace desktop_lib::commands::zelvo_store
