#pragma once

#include <filesystem>

#include "bridge/commands.h"

namespace desktop_lib::commands::remote {

// Returns the programs that can start Codex: the one inside the desktop application and the
// separate command-line tool. The user's choice comes first. Never throws. Blocks.
std::vector<std::filesystem::path> codex_spawn_candidates();

void add_spawn_commands(Commands& commands);

}  // namespace desktop_lib::commands::remote
