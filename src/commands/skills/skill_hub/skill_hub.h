#pragma once

#include "lib/commands.h"

// The skill hub: finding skills on the marketplace, installing and updating them, switching them in
// Codex, and always a way back.
namespace desktop_lib::commands::skill_hub {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::skill_hub
