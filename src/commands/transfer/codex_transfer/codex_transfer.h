#pragma once

#include "bridge/commands.h"

// Takes conversations from this computer to the phone and back, over the local network and without
// anybody on the way who could read them.
namespace desktop_lib::commands::codex_transfer {

void add_commands(Commands& commands);
// Nothing that has travelled stays in the folder for temporary files, and no picture longer than
// its conversation.
void on_start(App& app);
void on_exit(App& app);

}  // namespace desktop_lib::commands::codex_transfer
