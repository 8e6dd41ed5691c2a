#pragma once

#include <deque>
#include <filesystem>

#include "base/json/records.h"

// The log of the operations that were requested with the command `korvel`, with one file for each
// day. When an operation's status changes, the log gets a new entry with the operation's id. So the
// newest entry with an id contains the current status.
//
// The log never contains prompts, arguments, API keys or the output of programs.
namespace desktop_lib::commands::automation {

// A run of Codex, as reported by the process that starts it.
struct TaskInfo {
    std::uint32_t pid = 0;
    std::string cwd;
    std::string command;  // One of `logged_codex_commands`, or "CLI".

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

// Entries of the log, oldest first.
using OperationLogs = std::deque<OperationLog>;

// Adds an entry, and drops the oldest one if there are too many.
void add_entry(OperationLogs& logs, OperationLog entry);

// Appends the entry to today's file.
void write_entry(const std::filesystem::path& folder, const OperationLog& entry);

// Returns the newest entries of the last few files, and deletes files older than a month. Never
// fails.
OperationLogs read_logs(const std::filesystem::path& folder);

// Returns the newest entry of each operation that has not ended, oldest first.
std::vector<OperationLog> unfinished_logs(const OperationLogs& logs);

}  // namespace desktop_lib::commands::automation
