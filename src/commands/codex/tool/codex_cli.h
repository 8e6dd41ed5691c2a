#pragma once

#include "bridge/commands.h"

// Codex's command-line tool: finds it, lets it check itself, and opens it in a terminal.
namespace desktop_lib::commands::codex_cli {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_cli
