#pragma once

#include "commands/network/network_route/network_route.h"

// Commands that send a page's requests to Korvel's service, over the network route in use.
namespace desktop_lib::commands::network_route {

void add_fetch_commands(Commands& commands);

}  // namespace desktop_lib::commands::network_route
