#pragma once

#include "bridge/commands.h"

// Finds the Codex threads of the pet's tasks. The pages only know a hash of each thread's id.
namespace desktop_lib::commands::desktop_pet {

inline constexpr auto other_tasks = "其他任务";

// Returns whether the text consists of eight hexadecimal digits.
bool valid_thread_hash(std::string_view text);

void add_task_commands(Commands& commands);

}  // namespace desktop_lib::commands::desktop_pet
