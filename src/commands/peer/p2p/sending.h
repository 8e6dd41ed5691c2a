#pragma once

#include "bridge/commands.h"

// Sends the files that phones request: those that agents have made or that conversations show.
namespace desktop_lib::commands::p2p {

void add_sending_commands(Commands& commands);

}  // namespace desktop_lib::commands::p2p
