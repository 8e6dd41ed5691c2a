#pragma once

#include "commands/zelvo/zelvo_store/store.h"

// The folders in which threads work, and the threads that begin there.
namespace desktop_lib::commands::zelvo_store {

struct NewThread {
    std::string id;
    std::optional<std::string> codex_thread_id;
    std::string workspace_id;
    std::string runtime_cwd;
};
// Adds a thread that nobody uses yet, with an empty timeline.
void add_thread(const Store& store, std::string_view step, const NewThread& thread,
                std::int64_t now);

struct Workspace {
    std::string id;
    std::string project_id;
    std::string kind;
    std::string root_ref;
    std::optional<std::string> repo_fingerprint;
};

// Fails with "workspaceKind 非法" for a kind that there is not.
void check_workspace_kind(const std::string& kind);

// Adds the workspace. One that is known keeps all but its time.
void put_workspace(const Store& store, std::string_view step, const Workspace& workspace,
                   std::int64_t now);

struct BoundWorkspace {
    Workspace workspace;
    std::string runtime_cwd;  // where the thread works
};
// The workspace that the thread has, or nothing. Fails when it belongs to another project.
std::optional<BoundWorkspace> workspace_for_thread(const Store& store, const std::string& thread_id,
                                                   const std::string& project_id);

}  // namespace desktop_lib::commands::zelvo_store
