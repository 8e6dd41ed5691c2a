#pragma once

#include "bridge/commands.h"

// Lets Codex ask the user's teammates. For that, Korvel adds itself to Codex's configuration as a
// tool server, and gives Codex slash commands such as "/prompts:ask-team".
namespace desktop_lib::hub_mcp {

// Removes Korvel's tool server and slash commands from Codex. Everything that the user has written
// stays. Throws a Failure with a message for the user. Blocks.
void cleanup_codex_tools();

void add_commands(Commands& commands);

}  // namespace desktop_lib::hub_mcp
