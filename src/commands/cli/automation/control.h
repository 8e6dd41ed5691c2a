#pragma once

#include "base/guarded.h"
#include "base/log.h"
#include "bridge/app.h"
#include "bridge/cli_requests.h"
#include "commands/cli/automation/operation_log.h"
#include "net/http_server.h"

namespace desktop_lib::commands::automation {

// The state of the local server that answers the command `korvel`.
//
// Callable from any thread: requests use it, and so do the threads that watch runs of Codex. If you
// need several of its locks, take them in this order: `running()`, `requests` or `tasks`, `recent`.
struct Control {
    Control(App& app, std::string token, OperationLogs recent)
        : app(app), token(std::move(token)), recent(std::move(recent)) {}

    App& app;
    const std::string token;
    std::atomic<std::uint16_t> port = 0;

    const std::shared_ptr<cli_requests::Table> requests = std::make_shared<cli_requests::Table>();
    Guarded<std::map<std::string, TaskInfo>> tasks;
    Guarded<OperationLogs> recent;

    std::atomic<bool> open = true;         // False as soon as the server is being stopped.
    std::unique_ptr<http::Server> server;  // Moved out when the server is being stopped.
};

// Returns the state of the server that answers the command `korvel`. The pointer is null while the
// server isn't running.
Guarded<std::shared_ptr<Control>>& running();

inline constexpr Event<OperationLog> log_event{"desktop-cli-log"};

// Logs the new status of an operation that was requested with the command `korvel`. The entry is
// kept in memory, written to today's log file, and sent to the page. Never fails.
void record_entry(Control& control, const std::string& id, const std::string& method,
                  const std::string& status, const std::optional<TaskInfo>& task = {},
                  std::optional<std::int32_t> exit_code = {});

// Runs `work`. If it fails, only the log gets the cause: agents and the page get a general message,
// which contains no path.
template <class F>
auto with_general_error(F&& work) {
    try {
        return work();
    } catch (const Failure& failure) {
        log_line("[desktop-cli] {}", failure.message());
        throw Failure("本机操作未能完成，请检查文件访问权限后重试。");
    }
}

}  // namespace desktop_lib::commands::automation
