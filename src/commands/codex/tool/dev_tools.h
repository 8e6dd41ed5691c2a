#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "bridge/commands.h"

// The tools that Korvel works with: Codex's command-line tool.
namespace desktop_lib::commands::dev_tools {

// Returns the path of `codex`, found in PATH or else where installers put it. Never throws.
std::optional<std::filesystem::path> codex_cli_path();

// Returns the folders with the user's versions of Node.js from nvm, the newest first. Never throws.
std::vector<std::filesystem::path> nvm_folders(const std::filesystem::path& home);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::dev_tools
