#pragma once

#include "bridge/commands.h"

// The Codex app-servers for our pages: one for the window, and a "runner" for each run of an agent.
namespace desktop_lib::commands::remote {

void add_commands(Commands& commands);
// Ends Codex app-servers that are still running because Korvel has crashed. Such an app-server
// would continue a phone's task, and no other program could use the task's thread.
void on_start(App& app);
// Ends all app-servers.
void on_exit(App& app);

}  // namespace desktop_lib::commands::remote
