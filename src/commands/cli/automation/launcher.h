#pragma once

#include "commands/cli/automation/owned_file.h"

// The script `korvel`, with which users and agents reach the running application from a shell.
namespace desktop_lib::commands::automation {

// Returns the script's name: "korvel", or "korvel-dev" for a development build. Because the names
// differ, both can be installed at the same time.
std::string launcher_name();

OwnedFile launcher();
// Returns the script's text. The script starts Korvel's program as a client of the running
// application. `endpoint_file` contains the port and the token with which the client connects.
std::string launcher_text(const Path& endpoint_file);

bool is_launcher_installed();
void install_launcher(const Path& endpoint_file);
// Writes an installed script anew if its text is out of date, for example because Korvel's program
// was moved to another folder. Never fails.
void refresh_launcher(const Path& endpoint_file);

}  // namespace desktop_lib::commands::automation
