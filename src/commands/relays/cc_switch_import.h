#pragma once

#include "bridge/commands.h"

// Takes the relay services over that the user has set up for Codex in CC Switch, another program.
namespace desktop_lib::commands::cc_switch_import {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::cc_switch_import
