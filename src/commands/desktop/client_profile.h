#pragma once

#include "bridge/commands.h"

// Describes this computer and its software. The page sends the description to Korvel's account
// service, to help customer support.
namespace desktop_lib::commands::client_profile {

// Returns the processor's type as the system names it, such as "x86_64".
std::string processor();

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::client_profile
