#pragma once

#include <filesystem>
#include <memory>
#include <mutex>

#include "commands/proxy/codex_http_proxy/events.h"

// The log of the model API proxy: one line for each finished request, in a file for each day. The
// newest eight days remain.
namespace desktop_lib::commands::codex_proxy_log {

// Begins to write a log of its own thread; a full or slow disk never holds up a request. It ends
// with the last copy of the function, after the lines that still waited. Empty when there can be no
// log.
codex_http_proxy::EventSink::Log start(const Folders& folders);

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
