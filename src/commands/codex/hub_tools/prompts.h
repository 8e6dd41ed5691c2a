#pragma once

#include <filesystem>

#include "commands/hub/mcp/directory.h"

// Codex's slash commands that ask the user's teammates: a file for each in Codex's folder
// "prompts". Files that begin without our mark are the user's and stay as they are.
namespace desktop_lib::hub_mcp {

using Path = std::filesystem::path;

// Writes one prompt for all roles and one for each source, and removes those of earlier times.
// Gives the commands: "/prompts:ask-team". Fails with a sentence for the user. Blocks.
std::vector<std::string> sync_prompts(const std::vector<DirectorySource>& sources);

// The commands that the last sync has written.
std::vector<std::string> written_prompts(const Path& codex_home);

// Removes all prompts that are ours. What can't be removed stays.
void remove_prompts(const Path& codex_home);

}  // namespace desktop_lib::hub_mcp
