#pragma once

#include "shell/shell.h"

// The autostart entry: the desktop starts the program with "--autostart" when the user logs in.
namespace korvel::shell::launch_at_login {

bool is_enabled(const Application& application);
void enable(const Application& application);
void disable(const Application& application);

// If launch at login is on, makes sure that the autostart entry contains this program's current
// path. The program may have been moved since the entry was written.
void renew(const Application& application);

}  // namespace korvel::shell::launch_at_login
