#pragma once

#include "bridge/commands.h"

// Finds the working folder of a thread that phones use: one of the user's folders, or a copy of a
// repository that an earlier version of Korvel made for the thread.
namespace desktop_lib::commands::zelvo_workspace {

struct PrepareWorkspaceInput {
    std::string thread_id;
    std::string project_id;
    std::string project_path;
    bool scratch = false;                        // The thread belongs to no project.
    std::optional<std::string> codex_thread_id;  // Continue in the folder of this Codex thread.

    static constexpr auto fields = std::tuple{
        json::required("threadId", &PrepareWorkspaceInput::thread_id),
        json::required("projectId", &PrepareWorkspaceInput::project_id),
        json::required("projectPath", &PrepareWorkspaceInput::project_path),
        json::defaulted("scratch", &PrepareWorkspaceInput::scratch),
        json::defaulted("codexThreadId", &PrepareWorkspaceInput::codex_thread_id),
    };
};

// The `kind` of a workspace that is a copy of a repository.
inline constexpr auto managed_worktree = "managed_worktree";

struct PreparedWorkspace {
    std::string workspace_id;
    std::string project_id;
    std::string kind;
    std::string root_ref;
    std::optional<std::string> repo_fingerprint;
    std::string runtime_cwd;
    std::string manifest_path;
    std::optional<std::string> base_commit;
    std::uint64_t snapshot_files = 0;
    std::uint64_t snapshot_bytes = 0;
    bool reused = true;

    static constexpr auto fields = std::tuple{
        json::required("workspaceId", &PreparedWorkspace::workspace_id),
        json::required("projectId", &PreparedWorkspace::project_id),
        json::required("kind", &PreparedWorkspace::kind),
        json::required("rootRef", &PreparedWorkspace::root_ref),
        json::optional("repoFingerprint", &PreparedWorkspace::repo_fingerprint),
        json::required("runtimeCwd", &PreparedWorkspace::runtime_cwd),
        json::required("manifestPath", &PreparedWorkspace::manifest_path),
        json::optional("baseCommit", &PreparedWorkspace::base_commit),
        json::required("snapshotFiles", &PreparedWorkspace::snapshot_files),
        json::required("snapshotBytes", &PreparedWorkspace::snapshot_bytes),
        json::required("reused", &PreparedWorkspace::reused),
    };
};

// Returns the workspace that the thread already has, or nothing. Throws if it can't be used with
// this project. Everything here blocks.
std::optional<PreparedWorkspace> existing_workspace(App& app, const PrepareWorkspaceInput& input);

// Returns the working folder of the Codex thread. Throws if the folder lies outside of the project.
std::filesystem::path adopted_cwd(const PrepareWorkspaceInput& input,
                                  const std::filesystem::path& state_db);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_workspace
