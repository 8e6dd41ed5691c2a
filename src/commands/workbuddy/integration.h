#pragma once

#include "commands/workbuddy/session.h"

// Adds models to WorkBuddy's list and removes them again.
namespace desktop_lib::commands::workbuddy {

struct WorkBuddyStatus {
    bool installed = false;
    std::optional<std::string> version;
    std::string directory;
    // A hash of WorkBuddy's list of models. The page sends it back with each change. If it doesn't
    // match any more, the list has changed meanwhile, and the change is refused.
    std::string revision;
    std::vector<ModelBinding> models;
    std::uint64_t applied_count = 0;
    bool running = false;  // The endpoint serves this user.
    bool pending = false;
    std::uint64_t conflict_count = 0;
    bool foreign_owner = false;
    bool needs_update = false;

    static constexpr auto fields = std::tuple{
        json::required("installed", &WorkBuddyStatus::installed),
        json::optional("version", &WorkBuddyStatus::version),
        json::required("directory", &WorkBuddyStatus::directory),
        json::required("revision", &WorkBuddyStatus::revision),
        json::required("models", &WorkBuddyStatus::models),
        json::required("appliedCount", &WorkBuddyStatus::applied_count),
        json::required("running", &WorkBuddyStatus::running),
        json::required("pending", &WorkBuddyStatus::pending),
        json::required("conflictCount", &WorkBuddyStatus::conflict_count),
        json::required("foreignOwner", &WorkBuddyStatus::foreign_owner),
        json::required("needsUpdate", &WorkBuddyStatus::needs_update),
    };
};
Task<WorkBuddyStatus> workbuddy_status(App& app, std::string owner_user_id,
                                       std::optional<std::string> config_directory);

// Adds these models to WorkBuddy's list, and removes all others that we have added.
Task<WorkBuddyStatus> workbuddy_apply(App& app, std::string owner_user_id,
                                      std::string config_directory, std::string expected_revision,
                                      std::vector<ModelBinding> models);

struct WorkBuddyRemoveResult {
    std::uint64_t retained_count = 0;  // Entries that the user has changed, which stay in the list.

    static constexpr auto fields =
        std::tuple{json::required("retainedCount", &WorkBuddyRemoveResult::retained_count)};
};
Task<WorkBuddyRemoveResult> workbuddy_remove(App& app, std::string owner_user_id,
                                             std::string config_directory,
                                             std::string expected_revision);

}  // namespace desktop_lib::commands::workbuddy
