#pragma once

#include "bridge/commands.h"

// The git branch on which a conversation works: shows it, switches to another one, makes a new one.
namespace desktop_lib::commands::zelvo_git {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_git
