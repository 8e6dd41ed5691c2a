#pragma once

#include "commands/cli/automation/owned_file.h"

// The script by which people and agents reach the running application from a shell.
namespace desktop_lib::commands::automation {

// "korvel"; a development build has a launcher and a skill of its own.
std::string launcher_name();

OwnedFile launcher();
// It names this program and the file that tells how to reach the running application.
std::string launcher_text(const Path& endpoint_file);

bool is_launcher_installed();
void install_launcher(const Path& endpoint_file);
// Gives an installed one the text that it needs since the program has moved. Never fails.
void refresh_launcher(const Path& endpoint_file);

}  // namespace desktop_lib::commands::automation
