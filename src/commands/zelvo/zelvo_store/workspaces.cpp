#include "commands/zelvo/zelvo_store/workspaces.h"

namespace desktop_lib::commands::zelvo_store {

void check_workspace_kind(const std::string& kind) {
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
    store.run(step,
              "INSERT INTO zelvo_workspaces (workspace_id, project_id, kind, root_ref,"
              " repo_fingerprint, state, manifest_json, created_at, updated_at)"
              " VALUES (?1, ?2, ?3, ?4, ?5, 'ready', ?6, ?7, ?7)"
              " ON CONFLICT(workspace_id) DO UPDATE SET updated_at=excluded.updated_at",
              {workspace.id, workspace.project_id, workspace.kind, workspace.root_ref,
               workspace.repo_fingerprint, manifest, now});
}

}  // namespace desktop_lib::commands::zelvo_store
