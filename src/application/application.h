#pragma once

#include "bridge/app.h"
#include "shell/shell.h"

namespace desktop_lib {

// Returns the application's name and folders, its main window, and what its pages may load.
shell::Application application_context(const Folders& folders);

// Returns the functions that the window code (src/shell) calls, for example when the user closes a
// window. If `arguments` contains "--autostart", the main window is hidden at first.
shell::Handlers application_handlers(App& app, std::vector<std::string> arguments);

// Runs the application with its windows. When the application quits, this ends the process and
// doesn't return. If Korvel is already running, returns 0 at once.
int run(std::vector<std::string> arguments);

}  // namespace desktop_lib
