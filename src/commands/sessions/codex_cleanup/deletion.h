#pragma once

#include "bridge/app.h"
#include "commands/sessions/codex_cleanup/archives.h"

// Deletes archived threads one after the other by running Codex, which also deletes them from its
// databases.
namespace desktop_lib::commands::codex_cleanup {

// The thread at which the deletion has stopped.
struct CleanupFailure {
    std::string id;
    std::string message;
    std::string detail;      // The technical cause, for bug reports.
    bool file_gone = false;  // The file is gone, although Codex has reported a failure.

    static constexpr auto fields = std::tuple{
        json::required("id", &CleanupFailure::id),
        json::required("message", &CleanupFailure::message),
        json::required("detail", &CleanupFailure::detail),
        json::required("fileGone", &CleanupFailure::file_gone),
    };
};

struct CleanupReport {
    static constexpr std::string_view contract_name = "ArchiveCleanupReport";

    std::uint64_t deleted = 0;
    std::vector<std::string> deleted_ids;
    std::uint64_t freed_bytes = 0;
    bool cancelled = false;
    std::optional<CleanupFailure> failed;
    // Threads that Codex keeps, because other threads were forked from them.
    std::vector<std::string> forked_ids;

    static constexpr auto fields = std::tuple{
        json::required("deleted", &CleanupReport::deleted),
        json::required("deletedIds", &CleanupReport::deleted_ids),
        json::required("freedBytes", &CleanupReport::freed_bytes),
        json::required("cancelled", &CleanupReport::cancelled),
        json::optional("failed", &CleanupReport::failed),
        json::required("forkedIds", &CleanupReport::forked_ids),
    };
};

enum class CleanupStage { progress, done };
constexpr auto json_names(CleanupStage) {
    return std::array{json::named("progress", CleanupStage::progress),
                      json::named("done", CleanupStage::done)};
}

struct CleanupProgress {
    CleanupStage stage;
    std::uint64_t done = 0, total = 0, freed_bytes = 0;

    static constexpr auto fields = std::tuple{
        json::required("stage", &CleanupProgress::stage),
        json::required("done", &CleanupProgress::done),
        json::required("total", &CleanupProgress::total),
        json::required("freedBytes", &CleanupProgress::freed_bytes),
    };
};
inline constexpr Event<CleanupProgress> cleanup_progress{"codex-cleanup"};

// Deletes these threads, and ignores ids that aren't archived. Stops at the first failure, but not
// at threads that Codex has to keep.
CleanupReport delete_impl(App& app, const std::vector<std::string>& ids);

// Makes every running deletion stop before its next thread.
void cancel_codex_cleanup();

}  // namespace desktop_lib::commands::codex_cleanup
