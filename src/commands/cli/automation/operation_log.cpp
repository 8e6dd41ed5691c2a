#include "commands/cli/automation/operation_log.h"

#include <fstream>
#include <ranges>

#include "base/files.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/proxy/daily_logs.h"

namespace desktop_lib::commands::automation {

using codex_proxy_log::DailyLog;

namespace {

constexpr auto file_start = "cli-";
constexpr std::chrono::days kept_days(30);
constexpr std::size_t most_files = 3;
constexpr std::int64_t most_bytes = 128 << 10;  // Read from the end of each file.

// Returns whether the log file's last line is incomplete, because the program was killed while
// writing it. In that case, the next entry must begin on a new line.
bool ends_in_a_cut_line(const files::Path& file) {
    std::ifstream stream(file, std::ios::binary);
    return stream.seekg(-1, std::ios::end) && stream.get() != '\n';
}

void read_log(const files::Path& file, OperationLogs& logs) {
    std::ifstream stream(file, std::ios::binary | std::ios::ate);
    const std::int64_t size = stream.tellg();
    std::string line;
    if (size > most_bytes) {
        stream.seekg(size - most_bytes);
        std::getline(stream, line);
    } else {
        stream.seekg(0);
    }
    while (std::getline(stream, line) && text::is_valid_utf8(line)) {
        try {
            add_entry(logs, json::read<OperationLog>(line));
        } catch (const Failure&) {
            // Skip incomplete lines, and lines that another version of Korvel has written in a
            // different format.
        }
    }
}

std::vector<DailyLog> logs_within_a_month(const files::Path& folder) {
    auto logs = codex_proxy_log::daily_logs(folder, file_start);
    const auto oldest =
        times::date_text(std::chrono::sys_days(times::local_now().date()) - kept_days);
    std::erase_if(logs, [&](const DailyLog& log) {
        if (log.date >= oldest) return false;
        try {
            files::remove_file(log.path);
        } catch (const Failure&) {
            // Ignore the failure: the next call tries again to delete the file.
        }
        return true;
    });
    std::ranges::sort(logs, {}, &DailyLog::date);
    return logs;
}

constexpr std::size_t most_entries = 200;

}  // namespace

void add_entry(OperationLogs& logs, OperationLog entry) {
    logs.push_back(std::move(entry));
    if (logs.size() > most_entries) logs.pop_front();
}

void write_entry(const files::Path& folder, const OperationLog& entry) {
    const auto today = times::date_text(times::local_now().date());
    const auto file = folder / fmt::format("{}{}.jsonl", file_start, today);
    files::make_folders(folder);
    files::append(file, (ends_in_a_cut_line(file) ? "\n" : "") + json::to_text(entry) + "\n");
}

OperationLogs read_logs(const files::Path& folder) {
    OperationLogs entries;
    try {
        const auto logs = logs_within_a_month(folder);
        const auto unread = logs.size() - std::min(logs.size(), most_files);
        for (const auto& log : logs | std::views::drop(unread)) read_log(log.path, entries);
    } catch (const Failure&) {
        // Treat a folder that can't be read as an empty log.
    }
    return entries;
}

std::vector<OperationLog> unfinished_logs(const OperationLogs& logs) {
    std::map<std::string, const OperationLog*> newest;
    for (const auto& entry : logs) newest[entry.id] = &entry;

    constexpr std::array unfinished = {"accepted", "starting", "pending", "running"};
    std::vector<OperationLog> open;
    for (const auto& [id, entry] : newest) {
        if (std::ranges::count(unfinished, entry->status) > 0) open.push_back(*entry);
    }
    std::ranges::sort(open, {}, [](const auto& entry) { return std::tie(entry.at_ms, entry.id); });
    return open;
}

}  // namespace desktop_lib::commands::automation
