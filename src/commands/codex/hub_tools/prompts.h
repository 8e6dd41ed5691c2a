#pragma once

#include <filesystem>

#include "commands/hub/mcp/directory.h"

// Slash commands in Codex for asking the user's teammates. Each is a file ("prompt") in Codex's
// folder "prompts". Files that don't begin with our mark belong to the user and are never changed.
namespace desktop_lib::hub_mcp {

using Path = std::filesystem::path;

// Writes one prompt for all roles and one for each source, and removes outdated ones. Returns the
// commands, such as "/prompts:ask-team". Throws a Failure with a message for the user. Blocks.
std::vector<std::string> sync_prompts(const std::vector<DirectorySource>& sources);

// Returns the commands that the last sync has written.
std::vector<std::string> written_prompts(const Path& codex_home);

// Removes all of our prompts. Ignores files that can't be deleted.
void remove_prompts(const Path& codex_home);

}  // namespace desktop_lib::hub_mcp
