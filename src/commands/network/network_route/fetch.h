#pragma once

#include "commands/network/network_route/network_route.h"

// Commands with which pages send requests to Korvel's servers. The requests go to the address that
// is in use (see network_route.h).
namespace desktop_lib::commands::network_route {

void add_fetch_commands(Commands& commands);

}  // namespace desktop_lib::commands::network_route
