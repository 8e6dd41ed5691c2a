#pragma once

#include <filesystem>

#include "base/json/records.h"

// Codex writes each conversation ("thread") into a rollout file, one JSON object a line, and notes
// there when a turn starts and ends. The files are only read.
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
    std::string thread_hash;  // Names the thread to those who need not know its id.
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

// What a line of the thread's file tells; nothing when it is about something else.
std::optional<RolloutEvent> parse_line(std::string_view line, const std::string& thread_id);

// How a thread's last turn stands, and how long the file was when that was found out.
struct LatestLifecycle {
    std::uint64_t file_length;
    std::optional<RolloutEvent> event;  // Absent when the file tells of no turn.
};
// Reads the file from its end, so it takes little time however long the conversation. Nothing when
// the file can't be read. Never fails. Blocks.
std::optional<LatestLifecycle> latest_lifecycle_event(const std::filesystem::path& file,
                                                      const std::string& thread_id);

// When the file was changed last, in milliseconds since 1970. Never fails.
std::optional<std::int64_t> modified_ms(const std::filesystem::path& file);

}  // namespace desktop_lib::codex_rollout
