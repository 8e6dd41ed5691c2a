#pragma once

#include "commands/cli/automation/control.h"

// Runs of Codex that were started through the command line, from their beginning to their end.
namespace desktop_lib::commands::automation {

// Takes up a run and watches its process from now on. Gives the run's id. Fails with a sentence for
// who has started it.
std::string start_task(const std::shared_ptr<Control>& control, const json::Value& task);

// Notes that a run goes on, or how it has ended. Who comes late changes nothing.
void mark_running(Control& control, const std::string& id);
void finish_task(Control& control, const std::string& id, const std::string& status,
                 std::optional<std::int32_t> exit_code = {});
// When nobody watches any more.
void give_up_tasks(Control& control);

}  // namespace desktop_lib::commands::automation
