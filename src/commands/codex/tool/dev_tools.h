#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "bridge/commands.h"

// The tools that Korvel works with: Codex on the command line.
namespace desktop_lib::commands::dev_tools {

// Where `codex` is, as found: in PATH, else where installers put it. Never fails.
std::optional<std::filesystem::path> codex_cli_path();

// Where the user's versions of Node.js keep their programs, the newest first. Never fails.
std::vector<std::filesystem::path> nvm_folders(const std::filesystem::path& home);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::dev_tools
