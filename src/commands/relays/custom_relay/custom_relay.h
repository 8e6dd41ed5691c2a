#pragma once

#include "bridge/commands.h"

// The relay services that users add themselves: an address with a key, or an account of theirs.
// store.h holds them, rules.h says what they may be, editing.h changes them.
namespace desktop_lib::commands::custom_relay {

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::custom_relay
