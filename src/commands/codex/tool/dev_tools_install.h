#pragma once

#include "bridge/commands.h"

namespace desktop_lib::commands::dev_tools {

void add_install_commands(Commands& commands);
void on_exit(App& app);

}  // namespace desktop_lib::commands::dev_tools
