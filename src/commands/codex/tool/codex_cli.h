#pragma once

#include "bridge/commands.h"

// Codex on the command line: what is installed, how it does, opening it in a terminal.
namespace desktop_lib::commands::codex_cli {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_cli
