#pragma once

#include "commands/workbuddy/session.h"

// The server on this computer to which WorkBuddy sends its requests.
namespace desktop_lib::commands::workbuddy {

// Hold `command_lock` when you call these functions. The port is 0 until the server has started.
std::uint16_t listener_port();
// Starts the server if it isn't running, and sets `settings.port` to its port. Blocks.
void ensure_listener(App& app, Settings& settings);

}  // namespace desktop_lib::commands::workbuddy
