#pragma once

#include "bridge/commands.h"

// Updates the program to its newest release: checks whether there is one, downloads its package and
// replaces the program. After that, the page restarts the program.
namespace desktop_lib::commands::self_update {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::self_update
