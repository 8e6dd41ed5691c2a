#pragma once

#include "bridge/commands.h"

// Downloads electronic invoices to where the user wants them.
namespace desktop_lib::commands::invoice {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::invoice
