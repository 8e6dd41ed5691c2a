#pragma once

#include "commands/cli/automation/owned_file.h"

// The script `korvel`, with which users and agents reach the running application from a shell.
namespace desktop_lib::commands::automation {

// Returns "korvel", or "korvel-dev" for a development build, which has its own launcher and skill.
std::string launcher_name();

OwnedFile launcher();
// Returns the script's text. The script starts this program with the path of the file that says how
// to reach the running application.
std::string launcher_text(const Path& endpoint_file);

bool is_launcher_installed();
void install_launcher(const Path& endpoint_file);
// Updates an installed launcher after the program was moved. Never fails.
void refresh_launcher(const Path& endpoint_file);

}  // namespace desktop_lib::commands::automation
