#pragma once

#include "bridge/commands.h"

// The Codex app-servers for our pages: one for the window, and a "runner" for each run of an agent.
namespace desktop_lib::commands::remote {

void add_commands(Commands& commands);
// Ends app-servers that a crash has left behind. They would continue a phone's task, and keep other
// programs from using its thread.
void on_start(App& app);
// Ends all app-servers.
void on_exit(App& app);

}  // namespace desktop_lib::commands::remote
