#pragma once

#include "commands/zelvo/zelvo_store/store.h"

// Stores workspaces, which are the working folders of threads, and adds new threads.
namespace desktop_lib::commands::zelvo_store {

struct NewThread {
    std::string id;
    std::optional<std::string> codex_thread_id;
    std::string workspace_id;
    std::string runtime_cwd;
};
// Adds an idle thread with an empty timeline.
void add_thread(const Store& store, std::string_view step, const NewThread& thread,
                std::int64_t now);

struct Workspace {
    std::string id;
    std::string project_id;
    std::string kind;
    std::string root_ref;
    std::optional<std::string> repo_fingerprint;
};

// Throws "workspaceKind 非法" if the kind is unknown.
void check_workspace_kind(const std::string& kind);

// Adds the workspace. If it already exists, only updates its `updated_at`.
void put_workspace(const Store& store, std::string_view step, const Workspace& workspace,
                   std::int64_t now);

struct BoundWorkspace {
    Workspace workspace;
    std::string runtime_cwd;  // where the thread works
};
// Returns the thread's workspace, or nothing if there is no such thread. Throws if the workspace
// belongs to another project.
std::optional<BoundWorkspace> workspace_for_thread(const Store& store, const std::string& thread_id,
                                                   const std::string& project_id);

}  // namespace desktop_lib::commands::zelvo_store
