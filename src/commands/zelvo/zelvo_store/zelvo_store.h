#pragma once

#include "bridge/commands.h"

// The commands of the Zelvo store. The page drives everything: each call does one step.
namespace desktop_lib::commands::zelvo_store {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::zelvo_store
