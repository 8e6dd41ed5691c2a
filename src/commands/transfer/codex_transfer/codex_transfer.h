#pragma once

#include "bridge/commands.h"

// Sends Codex's threads to the user's phone and receives threads from it, encrypted and over the
// local network.
namespace desktop_lib::commands::codex_transfer {

void add_commands(Commands& commands);
// Deletes temporary files that were left when Korvel was killed. Also begins to check every ten
// minutes which threads the user has deleted, to delete our copies of their pictures.
void on_start(App& app);
// Ends the running transfer, if there is one, and deletes its files.
void on_exit(App& app);

}  // namespace desktop_lib::commands::codex_transfer
