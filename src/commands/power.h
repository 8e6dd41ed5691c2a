#pragma once

#include "lib/commands.h"

// Keeps the computer awake while it is needed.
namespace desktop_lib::commands::power {

namespace imp {

// Keeps the system or the display awake, or lets them sleep again. Asks the desktop's services and
// waits for them, two seconds at most. When it fails, all is as before.
void set(bool system, bool display);

}  // namespace imp

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::power
