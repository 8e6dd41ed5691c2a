#pragma once

#include <filesystem>

#include "base/json/records.h"

// Finds out whether Codex is working on a thread. When a turn starts or ends, Codex writes a record
// into the thread's rollout file. These functions only read the files.
namespace desktop_lib::codex_rollout {

enum class RolloutKind { task_started, task_completed, task_failed, task_aborted };
constexpr auto json_names(RolloutKind) {
    return std::array{json::named("task_started", RolloutKind::task_started),
                      json::named("task_completed", RolloutKind::task_completed),
                      json::named("task_failed", RolloutKind::task_failed),
                      json::named("task_aborted", RolloutKind::task_aborted)};
}

struct RolloutEvent {
    RolloutKind kind = RolloutKind::task_started;
    std::string thread_id;
    std::string thread_hash;  // Written into logs instead of the id.
    std::optional<std::string> turn_id;
    std::int64_t at_ms = 0;

    static constexpr auto fields = std::tuple{
        json::required("kind", &RolloutEvent::kind),
        json::required("threadId", &RolloutEvent::thread_id),
        json::required("threadHash", &RolloutEvent::thread_hash),
        json::optional("turnId", &RolloutEvent::turn_id),
        json::required("atMs", &RolloutEvent::at_ms),
    };
};

std::string hash_thread_id(std::string_view thread_id);

// Returns the event in a line of the thread's rollout file, or nothing if the line isn't about the
// start or end of a turn.
std::optional<RolloutEvent> parse_line(std::string_view line, const std::string& thread_id);

// The last start or end of a turn in a rollout file, and the length that the file had when it was
// read.
struct LatestLifecycle {
    std::uint64_t file_length;
    std::optional<RolloutEvent> event;  // Nothing if the file contains no turn.
};
// Returns nothing if the file can't be read. Reads it from the end, so it is fast for long threads
// too. Never throws. Blocks.
std::optional<LatestLifecycle> latest_lifecycle_event(const std::filesystem::path& file,
                                                      const std::string& thread_id);

// Returns when the file was last changed, in milliseconds since 1970, or nothing if it can't be
// read. Never throws.
std::optional<std::int64_t> modified_ms(const std::filesystem::path& file);

}  // namespace desktop_lib::codex_rollout
