#pragma once

#include <filesystem>
#include <mutex>
#include <string>
#include <vector>

// The files of the proxy's log, one for each day.
namespace desktop_lib::commands::codex_proxy_log {

// Prevents other threads from adding lines while the returned lock exists. Hold the lock to read
// the complete log.
std::unique_lock<std::mutex> lock_log();

struct DailyLog {
    std::string date;  // "2026-03-07", in local time
    std::filesystem::path path;
};
// Returns the files of the proxy's log, or those of another daily log whose file names begin with
// `name_start`.
std::vector<DailyLog> daily_logs(const std::filesystem::path& folder,
                                 std::string_view name_start = "proxy-");

}  // namespace desktop_lib::commands::codex_proxy_log
