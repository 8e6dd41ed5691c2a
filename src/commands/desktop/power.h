#pragma once

#include "bridge/commands.h"

// Keeps the computer awake while phones or tools need it.
namespace desktop_lib::commands::power {

void on_exit(App& app);
void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::power
