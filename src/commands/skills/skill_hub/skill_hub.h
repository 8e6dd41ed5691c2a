#pragma once

#include "bridge/commands.h"

// The skill hub: finds skills on the marketplace, installs and updates them, switches them on and
// off in Codex, and keeps backups.
namespace desktop_lib::commands::skill_hub {

void add_commands(Commands& commands);

// Finishes or undoes an installation or removal that was interrupted when the program last ended.
void on_start(App& app);

}  // namespace desktop_lib::commands::skill_hub
