#pragma once

#include "bridge/commands.h"

// The commands with which Korvel's page uses the database for phones. The page decides what
// happens, so each command does only one step.
namespace desktop_lib::commands::zelvo_store {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_store
