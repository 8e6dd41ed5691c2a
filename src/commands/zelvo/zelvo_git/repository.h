#pragma once

#include <filesystem>

#include "base/json/records.h"

// Reads and changes the branches of a git repository. Everything here blocks. Failures are short
// codes, such as "git_branch_exists", for which the page has texts.
namespace desktop_lib::commands::zelvo_git {

struct GitState {
    bool is_repository = false;
    std::optional<std::string> current_branch;  // Absent when a commit is checked out instead.
    std::optional<std::string> head;            // The commit; absent before the first one.
    std::vector<std::string> branches;
    // A hash of the current branch and commit. A BranchChange contains the hash from the state that
    // the user saw, and fails if the repository has changed since then.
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

// `legacy` says that the folder is a copy of the repository, made for a single thread.
GitState state(const std::filesystem::path& folder, bool legacy);
GitState change(const std::filesystem::path& folder, bool legacy, const BranchChange& change);

// Returns the top folder of the repository that contains this folder, or nothing if there is none.
std::optional<std::filesystem::path> top_level(const std::filesystem::path& folder);

}  // namespace desktop_lib::commands::zelvo_git
