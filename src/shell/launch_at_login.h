#pragma once

#include "shell/shell.h"

// The autostart entry: the desktop starts the program with "--autostart" when the user logs in.
namespace korvel::shell::launch_at_login {

bool is_enabled(const Application& application);
void enable(const Application& application);
void disable(const Application& application);

// Makes an enabled entry start this program again if it names another one, as after the program was
// moved.
void renew(const Application& application);

}  // namespace korvel::shell::launch_at_login
