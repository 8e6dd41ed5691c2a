#pragma once

#include "bridge/commands.h"

// Files that phones have asked for: what agents have made, and what conversations show.
namespace desktop_lib::commands::p2p {

void add_sending_commands(Commands& commands);

}  // namespace desktop_lib::commands::p2p
