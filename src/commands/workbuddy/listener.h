#pragma once

#include "commands/workbuddy/session.h"

// Where WorkBuddy sends its requests: a port on loopback.
namespace desktop_lib::commands::workbuddy {

// Both need the command lock. The port is 0 until the first start.
std::uint16_t listener_port();
// Starts the listener unless it runs, and gives the settings its port. Blocks.
void ensure_listener(App& app, Settings& settings);

}  // namespace desktop_lib::commands::workbuddy
