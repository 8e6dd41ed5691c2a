#pragma once

#include <deque>
#include <filesystem>

#include "base/json/records.h"

// What the command line has done, as a lifecycle: each change of an operation is a record with the
// operation's id, and the newest one tells how it stands. Kept in a file for each day.
//
// A record never holds prompts, arguments, keys or what a program has printed.
namespace desktop_lib::commands::automation {

// A run of Codex, as its starter tells it.
struct TaskInfo {
    std::uint32_t pid = 0;
    std::string cwd;
    std::string command;  // "exec", "resume", "review", "app-server" or "CLI"

    static constexpr auto fields = std::tuple{
        json::required("pid", &TaskInfo::pid),
        json::required("cwd", &TaskInfo::cwd),
        json::required("command", &TaskInfo::command),
    };
};

struct OperationLog {
    std::string id;
    std::int64_t at_ms = 0;
    std::string method;
    std::string status;
    std::optional<TaskInfo> task;
    std::optional<std::int32_t> exit_code;

    static constexpr auto fields = std::tuple{
        json::required("id", &OperationLog::id),
        json::required("atMs", &OperationLog::at_ms),
        json::required("method", &OperationLog::method),
        json::required("status", &OperationLog::status),
        json::left_out("task", &OperationLog::task),
        json::left_out("exitCode", &OperationLog::exit_code),
    };
};

// Oldest first.
using OperationLogs = std::deque<OperationLog>;

// Forgets the oldest where there are too many.
void add_entry(OperationLogs& logs, OperationLog entry);

// Adds the record to today's file.
void write_entry(const std::filesystem::path& folder, const OperationLog& entry);

// The newest entries of the last days; files older than a month go. Never fails.
OperationLogs read_logs(const std::filesystem::path& folder);

// The last record of each operation that has not ended, oldest first.
std::vector<OperationLog> unfinished_logs(const OperationLogs& logs);

}  // namespace desktop_lib::commands::automation
