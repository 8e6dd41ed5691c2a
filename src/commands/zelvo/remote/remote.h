#pragma once

#include "bridge/commands.h"

// The Codex app-servers that run for our pages: one for the window, and one for each run of an
// agent, called a runner.
namespace desktop_lib::commands::remote {

void add_commands(Commands& commands);
// Ends those that a crash has left: they would go on with a phone's task, and keep its conversation
// from everybody else.
void on_start(App& app);
// Ends all of them.
void on_exit(App& app);

}  // namespace desktop_lib::commands::remote
