#pragma once

#include <map>

#include "commands/zelvo/zelvo_store/store.h"

// Cleans up the database and reports its state.
namespace desktop_lib::commands::zelvo_store {

struct StoreInfo {
    std::int32_t schema_version = 0;
    std::string path;
    std::optional<std::string> set_aside;  // The last damaged database's new name.

    static constexpr auto fields = std::tuple{
        json::required("schemaVersion", &StoreInfo::schema_version),
        json::required("path", &StoreInfo::path),
        json::left_out("setAside", &StoreInfo::set_aside),
    };
};
// Opens the database, upgrades it if necessary, checks it for damage and cleans it up.
StoreInfo initialize(App& app);

struct CleanupReport {
    std::uint64_t threads = 0;
    std::uint64_t notifications = 0;
    std::uint64_t artifact_files = 0;  // Deleted with their threads.
    std::uint64_t orphan_files = 0;
    std::uint64_t failed_files = 0;

    static constexpr auto fields = std::tuple{
        json::required("threads", &CleanupReport::threads),
        json::required("notifications", &CleanupReport::notifications),
        json::required("artifactFiles", &CleanupReport::artifact_files),
        json::required("orphanFiles", &CleanupReport::orphan_files),
        json::required("failedFiles", &CleanupReport::failed_files),
    };
};
// Deletes notifications 30 days after their delivery, and threads that haven't changed for 90 days,
// with everything that belongs to them. Keeps a thread if it has unfinished work, or if no turn has
// ended in it yet.
CleanupReport clean_up(App& app);

struct DiagnosticReport {
    std::int32_t schema_version = 0;
    std::string integrity;  // "ok", or the first problem that SQLite finds
    std::uint64_t database_bytes = 0, wal_bytes = 0;
    std::int64_t thread_count = 0;
    std::map<std::string, std::int64_t> operation_states, ownership_states, notification_states;
    std::int64_t pending_approvals = 0;
    std::int64_t blocked_queues = 0;  // Only queues in which something waits.

    static constexpr auto fields = std::tuple{
        json::required("schemaVersion", &DiagnosticReport::schema_version),
        json::required("integrity", &DiagnosticReport::integrity),
        json::required("databaseBytes", &DiagnosticReport::database_bytes),
        json::required("walBytes", &DiagnosticReport::wal_bytes),
        json::required("threadCount", &DiagnosticReport::thread_count),
        json::required("operationStates", &DiagnosticReport::operation_states),
        json::required("ownershipStates", &DiagnosticReport::ownership_states),
        json::required("notificationStates", &DiagnosticReport::notification_states),
        json::required("pendingApprovals", &DiagnosticReport::pending_approvals),
        json::required("blockedQueues", &DiagnosticReport::blocked_queues),
    };
};
DiagnosticReport diagnostics(App& app);

}  // namespace desktop_lib::commands::zelvo_store
