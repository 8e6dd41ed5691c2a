#pragma once

#include "bridge/commands.h"

// Codex's configuration, as pages read and change it.
namespace desktop_lib::commands::codex {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex
