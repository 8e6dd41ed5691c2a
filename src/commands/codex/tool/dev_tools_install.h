#pragma once

#include "bridge/commands.h"

namespace desktop_lib::commands::dev_tools {

void add_install_commands(Commands& commands);

}  // namespace desktop_lib::commands::dev_tools
