#pragma once

#include "commands/network/network_route/network_route.h"

// Requests that go to the service on the route in use.
namespace desktop_lib::commands::network_route {

void add_fetch_commands(Commands& commands);

}  // namespace desktop_lib::commands::network_route
