#include "commands/cli/automation/control.h"

namespace desktop_lib::commands::automation {

Guarded<std::shared_ptr<Control>>& running() {
    static Guarded<std::shared_ptr<Control>> control;
    return control;
}

void record_entry(Control& control, const std::string& id, const std::string& method,
                  const std::string& status, const std::optional<TaskInfo>& task,
                  std::optional<std::int32_t> exit_code) {
    // Hold a lock until the end, so that the log entries get the same order in memory, in the log
    // file and on the page.
    static std::mutex write;
    const std::scoped_lock lock(write);
    const OperationLog entry{id, times::now_ms(), method, status, task, exit_code};
    try {
        control.recent.with_even_broken([&](auto& logs) { add_entry(logs, entry); });
        write_entry(control.app.folders().logs, entry);
    } catch (const Failure& failure) {
        log_line("[desktop-cli] log write failed: {}", failure.message());
    }
    control.app.emit(log_event, entry);
}

}  // namespace desktop_lib::commands::automation
