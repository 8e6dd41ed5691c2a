#pragma once

#include "bridge/app.h"
#include "shell/shell.h"

namespace desktop_lib {

// Who the application is, its main window and what its pages may load.
shell::Application application_context(const Folders& folders);

// What the application does from its start to its end, the same with windows and without.
// "--autostart" among the program's arguments starts it hidden.
shell::Handlers application_handlers(App& app, std::vector<std::string> arguments);

// The application with its windows, on the window's thread. Gives the exit status.
int run(std::vector<std::string> arguments);

}  // namespace desktop_lib
