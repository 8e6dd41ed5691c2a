#pragma once

#include <filesystem>

#include "commands/hub/mcp/directory.h"

// Slash commands in Codex for asking the user's teammates. Each is a file ("prompt") in Codex's
// folder "prompts". Files that don't begin with our mark belong to the user and are never changed.
namespace desktop_lib::hub_mcp {

using Path = std::filesystem::path;

// Writes one slash command for asking the whole team, and one for each of the team's knowledge
// sources. Removes outdated ones. Returns all commands, such as "/prompts:ask-team". Throws a
// Failure with a message for the user. Blocks.
std::vector<std::string> sync_prompts(const std::vector<DirectorySource>& sources);

// Returns the slash commands that sync_prompts last wrote.
std::vector<std::string> written_prompts(const Path& codex_home);

// Removes all of Korvel's slash commands from Codex. Ignores files that can't be deleted.
void remove_prompts(const Path& codex_home);

}  // namespace desktop_lib::hub_mcp
