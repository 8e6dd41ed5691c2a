/*
 * Registers the commands and the progress event of the archive cleanup.
 */
#pragma once

#include "bridge/commands.h"

namespace desktop_lib::commands::codex_cleanup {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_cleanup
