#pragma once

#include "bridge/commands.h"

// Finds the titles of the tasks that the desktop pet lists, and opens the Codex thread of a task.
// The list identifies each thread by a hash of its id.
namespace desktop_lib::commands::desktop_pet {

inline constexpr auto other_tasks = "其他任务";

// Returns whether the text consists of eight hexadecimal digits.
bool valid_thread_hash(std::string_view text);

void add_task_commands(Commands& commands);

}  // namespace desktop_lib::commands::desktop_pet
