#pragma once

#include "bridge/commands.h"

// The folders in which the user works with Codex.
namespace desktop_lib::commands::codex {

void add_project_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex
