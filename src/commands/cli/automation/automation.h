#pragma once

#include "bridge/commands.h"
#include "commands/cli/automation/status.h"

// The command line's way into the running application, which the user switches on: agents and
// scripts read how things stand, run Codex as the application would, and ask for changes.
namespace desktop_lib::commands::automation {

// Outlives the program. Fails with a sentence for the user.
DesktopCliStatus set_enabled(App& app, bool enabled);

void add_commands(Commands& commands);
void on_start(App& app);
void on_exit(App& app);

}  // namespace desktop_lib::commands::automation
