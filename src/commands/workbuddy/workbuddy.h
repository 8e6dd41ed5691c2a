#pragma once

#include "bridge/commands.h"

// Lets WorkBuddy, another AI agent on this computer, use the models that the user has in Korvel. We
// add entries to its list of models (menu.h) and note them in a ledger (ledger.h). With these
// entries, WorkBuddy sends its requests to our endpoint (endpoint.h), which forwards them
// (upstream.h).
namespace desktop_lib::commands::workbuddy {

void on_start(App& app);
void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::workbuddy
