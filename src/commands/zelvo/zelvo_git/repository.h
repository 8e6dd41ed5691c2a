#pragma once

#include <filesystem>

#include "base/json/records.h"

// The branches of a git repository. Everything here blocks, and fails with short codes
// ("git_branch_exists") for which the page has the texts.
namespace desktop_lib::commands::zelvo_git {

struct GitState {
    bool is_repository = false;
    std::optional<std::string> current_branch;  // Absent when a commit is checked out instead.
    std::optional<std::string> head;            // The commit; absent before the first one.
    std::vector<std::string> branches;
    // Differs after every change of branch or commit: who asks for a change names what they saw.
    std::string revision;
    bool legacy_workspace = false;
    std::optional<std::string> change_blocked_reason;

    static constexpr auto fields = std::tuple{
        json::required("isRepository", &GitState::is_repository),
        json::optional("currentBranch", &GitState::current_branch),
        json::optional("head", &GitState::head),
        json::required("branches", &GitState::branches),
        json::required("revision", &GitState::revision),
        json::required("legacyWorkspace", &GitState::legacy_workspace),
        json::left_out("changeBlockedReason", &GitState::change_blocked_reason),
    };
};

struct BranchChange {
    std::string branch;
    bool create = false;
    std::string expected_revision;
};

// `legacy` says that the folder is a copy of the repository for one conversation alone.
GitState state(const std::filesystem::path& folder, bool legacy);
GitState change(const std::filesystem::path& folder, bool legacy, const BranchChange& change);

// The outermost folder of the repository that holds this one. Nothing outside of a repository.
std::optional<std::filesystem::path> top_level(const std::filesystem::path& folder);

}  // namespace desktop_lib::commands::zelvo_git
