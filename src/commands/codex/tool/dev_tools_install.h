#pragma once

#include "bridge/commands.h"

namespace desktop_lib::commands::dev_tools {

// Installs a tool with its maker's own script while the page watches. One at a time.
void install_dev_tool(App& app, const std::string& tool);

void add_install_commands(Commands& commands);

}  // namespace desktop_lib::commands::dev_tools
