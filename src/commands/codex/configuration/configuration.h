#pragma once

#include "bridge/commands.h"

// The commands with which the page reads and changes Codex's configuration.
namespace desktop_lib::commands::codex {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex
