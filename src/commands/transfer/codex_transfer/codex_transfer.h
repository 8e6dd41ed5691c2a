#pragma once

#include "bridge/commands.h"

// Sends Codex's threads to the user's phone and receives threads from it, encrypted and over the
// local network.
namespace desktop_lib::commands::codex_transfer {

void add_commands(Commands& commands);
// Deletes the temporary files that killed processes have left. Until the program ends, also deletes
// the saved pictures of deleted threads.
void on_start(App& app);
// Ends the running session and deletes its files.
void on_exit(App& app);

}  // namespace desktop_lib::commands::codex_transfer
