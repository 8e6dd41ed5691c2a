#pragma once

#include "bridge/commands.h"

namespace desktop_lib::commands::install_location {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::install_location
