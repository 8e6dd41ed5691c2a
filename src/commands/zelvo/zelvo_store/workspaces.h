#pragma once

#include "commands/zelvo/zelvo_store/store.h"

// The folders in which threads work.
namespace desktop_lib::commands::zelvo_store {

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

}  // namespace desktop_lib::commands::zelvo_store
