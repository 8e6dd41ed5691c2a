/*
 * Lists the dated log files in a folder, and owns the one mutex, shared by the whole process, that
 * guards the log's lines.
 */
#include "commands/proxy/daily_logs.h"

#include "base/files.h"
#include "base/times.h"

namespace desktop_lib::commands::codex_proxy_log {

std::unique_lock<std::mutex> lock_log() {
    static std::mutex mutex;
    return std::unique_lock(mutex);
}

std::vector<DailyLog> daily_logs(const std::filesystem::path& folder, std::string_view start) {
    constexpr std::string_view end = ".jsonl";
    std::vector<DailyLog> logs;
    if (!files::is_folder(folder)) return logs;
    for (const auto& path : files::entries(folder)) {
        const std::string name = path.filename();
        // The size check keeps the subtraction below from wrapping around.
        // "proxy-2026-03-07.jsonl" has 22 characters, and without 6 at each end the 10 of the date
        // remain.
        if (name.size() < start.size() + end.size() || !name.starts_with(start) ||
            !name.ends_with(end)) {
            continue;
        }
        auto date = name.substr(start.size(), name.size() - start.size() - end.size());
        if (times::parse_date(date)) logs.push_back({std::move(date), path});
    }
    return logs;
}

}  // namespace desktop_lib::commands::codex_proxy_log
