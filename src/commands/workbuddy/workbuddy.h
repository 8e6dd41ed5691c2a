#pragma once

#include "bridge/commands.h"

// Lets the WorkBuddy agent use the models that the user reaches through Korvel: entries in its list
// of models (menu.h), noted in a ledger (ledger.h), lead its requests to an endpoint of ours
// (endpoint.h), which passes them on (upstream.h).
namespace desktop_lib::commands::workbuddy {

void on_start(App& app);
void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::workbuddy
