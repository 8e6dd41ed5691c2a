#pragma once

#include "commands/cli/automation/control.h"

// Follows each run of Codex that the command `korvel codex` starts, until that run ends.
namespace desktop_lib::commands::automation {

// Adds a run, watches its process from now on, and returns the run's id. Throws a Failure that the
// caller in the shell can read.
std::string start_task(const std::shared_ptr<Control>& control, const json::Value& task);

// Record that a run of Codex is working, or how it has ended. Once the end is recorded, further
// calls change nothing.
void mark_running(Control& control, const std::string& id);
void finish_task(Control& control, const std::string& id, const std::string& status,
                 std::optional<std::int32_t> exit_code = {});
// Records for all runs of Codex that their end is unknown, because their processes are no longer
// watched.
void give_up_tasks(Control& control);

}  // namespace desktop_lib::commands::automation
