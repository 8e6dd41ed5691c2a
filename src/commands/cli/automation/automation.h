#pragma once

#include "bridge/commands.h"
#include "commands/cli/automation/status.h"

// Lets agents and scripts use the running application through the command `korvel`, once the user
// has switched that on. They can read its status, run Codex with its settings, and request changes.
namespace desktop_lib::commands::automation {

// Allows the command `korvel` to use the application, or forbids it. This also applies to later
// runs of the application. Throws a Failure that the user can read.
DesktopCliStatus set_enabled(App& app, bool enabled);

void add_commands(Commands& commands);
void on_start(App& app);
void on_exit(App& app);

}  // namespace desktop_lib::commands::automation
