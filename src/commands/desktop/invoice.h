#pragma once

#include "bridge/commands.h"

// Electronic invoices, kept where the user wants them.
namespace desktop_lib::commands::invoice {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::invoice
