#pragma once

#include "bridge/commands.h"

// Shows the git branch on which a thread works, switches to another one, and creates new ones.
namespace desktop_lib::commands::zelvo_git {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_git
