#pragma once

#include "bridge/commands.h"

// The skill hub: finding skills on the marketplace, installing and updating them, switching them in
// Codex, and always a way back.
namespace desktop_lib::commands::skill_hub {

void add_commands(Commands& commands);

// An installation or removal that the last end of the program cut short is finished or undone.
void on_start(App& app);

}  // namespace desktop_lib::commands::skill_hub
