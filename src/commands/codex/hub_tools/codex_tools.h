#pragma once

#include "bridge/commands.h"

// Gives Codex tools for asking the user's teammates. For that, an entry in Codex's configuration
// makes it start this program as a tool server, and there is a slash command for each knowledge
// role.
namespace desktop_lib::hub_mcp {

// Removes this entry and these slash commands. Everything that the user has written stays. Throws a
// Failure with a message for the user. Blocks.
void cleanup_codex_tools();

void add_commands(Commands& commands);

}  // namespace desktop_lib::hub_mcp
