#pragma once

#include "bridge/commands.h"

// The Codex threads behind the pet's tasks. Pages know them by a hash only.
namespace desktop_lib::commands::desktop_pet {

inline constexpr auto other_tasks = "其他任务";

// Eight hexadecimal digits.
bool valid_thread_hash(std::string_view text);

void add_task_commands(Commands& commands);

}  // namespace desktop_lib::commands::desktop_pet
