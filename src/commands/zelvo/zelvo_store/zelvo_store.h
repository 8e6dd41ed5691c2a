#pragma once

#include "bridge/commands.h"

// The commands for Zelvo's database. The page decides what happens: each command does only one
// step.
namespace desktop_lib::commands::zelvo_store {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_store
