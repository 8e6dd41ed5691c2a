#pragma once

#include "bridge/commands.h"

// The page's commands for relay services. A relay service is an address with a key, or one of the
// user's ChatGPT accounts. services/store.h stores them, services/rules.h checks them, and
// editing.h changes them.
namespace desktop_lib::commands::custom_relay {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::custom_relay
