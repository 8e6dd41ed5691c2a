#pragma once

#include "shell/shell.h"

// The autostart entry: the desktop starts the program with "--autostart" when the user logs in.
namespace korvel::shell::launch_at_login {

bool is_enabled(const Application& application);
void enable(const Application& application);
void disable(const Application& application);

// If launch at login is on, writes this program's current path into the autostart entry, because
// the program may have been moved. Keeps what the user has changed in the entry.
void renew(const Application& application);

}  // namespace korvel::shell::launch_at_login
