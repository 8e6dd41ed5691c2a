#pragma once

#include "bridge/commands.h"

// Gives Codex the tools through which it asks the user's teammates: an entry in its configuration,
// which starts this program as their server, and a slash command for each knowledge role.
namespace desktop_lib::hub_mcp {

// Takes both away again. What the user has written himself stays. Fails with a sentence for the
// user. Blocks.
void cleanup_codex_tools();

void add_commands(Commands& commands);

}  // namespace desktop_lib::hub_mcp
