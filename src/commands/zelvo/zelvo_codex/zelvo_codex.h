#pragma once

#include "bridge/commands.h"

// The commands that join Zelvo's threads with those of Codex.
namespace desktop_lib::commands::zelvo_codex {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_codex
