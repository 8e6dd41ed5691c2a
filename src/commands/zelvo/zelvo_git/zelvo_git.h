#pragma once

#include "bridge/commands.h"

// Shows the git branch in a thread's working folder, switches to another branch, and creates new
// branches.
namespace desktop_lib::commands::zelvo_git {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_git
