#pragma once

#include "bridge/app.h"
#include "shell/shell.h"

namespace desktop_lib {

// Returns the application's name and folders, its main window, and what its pages may load.
shell::Application application_context(const Folders& folders);

// Returns the functions that the shell calls from the application's start to its exit. They work
// with real windows or without. With "--autostart" among the arguments, the application starts
// hidden.
shell::Handlers application_handlers(App& app, std::vector<std::string> arguments);

// Runs the application with its windows, then ends the process with its exit status. Returns 0 only
// if Korvel is already running.
int run(std::vector<std::string> arguments);

}  // namespace desktop_lib
