#pragma once

#include <filesystem>
#include <mutex>
#include <string>
#include <vector>

// The files of the proxy's log, one for each day.
namespace desktop_lib::commands::codex_proxy_log {

// For those who read the files and must not miss a line: while they hold it, none is added.
std::unique_lock<std::mutex> hold_still();

struct DailyLog {
    std::string date;  // "2026-03-07", in local time
    std::filesystem::path path;
};
// The files of this log, or of another one whose names begin so.
std::vector<DailyLog> daily_logs(const std::filesystem::path& folder,
                                 std::string_view name_start = "proxy-");

}  // namespace desktop_lib::commands::codex_proxy_log
