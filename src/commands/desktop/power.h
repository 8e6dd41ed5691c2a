#pragma once

#include "bridge/commands.h"

// Keeps the computer awake while it is needed.
namespace desktop_lib::commands::power {

// Keeps the system or the display awake, or lets them sleep again. Asks the desktop's services and
// waits for them, two seconds at most. When it fails, all is as before.
void keep_awake(bool system, bool display);

void on_exit(App& app);
void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::power
