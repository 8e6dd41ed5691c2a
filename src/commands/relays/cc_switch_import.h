#pragma once

#include "bridge/commands.h"

// Imports the relay services that the user has set up for Codex in CC Switch, another program.
namespace desktop_lib::commands::cc_switch_import {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::cc_switch_import
