#pragma once

#include "bridge/commands.h"

// Brings the program to its newest release: asks what there is, fetches the package and puts it in
// the program's place. The page then starts the program anew.
namespace desktop_lib::commands::self_update {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::self_update
