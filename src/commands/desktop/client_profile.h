#pragma once

#include "bridge/commands.h"

// What the application tells about the computer that it runs on.
namespace desktop_lib::commands::client_profile {

// As the system names it: "x86_64".
std::string processor();

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::client_profile
