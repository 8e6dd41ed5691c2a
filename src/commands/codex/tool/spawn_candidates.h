#pragma once

#include <filesystem>

#include "bridge/commands.h"

namespace desktop_lib::commands::remote {

// The executables with which Codex can be started, the user's choice first: the one inside the
// desktop application and the separate command-line tool. Never fails. Blocks.
std::vector<std::filesystem::path> codex_spawn_candidates();

void add_spawn_commands(Commands& commands);

}  // namespace desktop_lib::commands::remote
