#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "bridge/commands.h"

// The tools that Korvel works with: Codex on the command line.
namespace desktop_lib::commands::dev_tools {

struct ToolState {
    bool installed = false;
    bool applied = false;  // it uses what Korvel has written
    std::optional<std::string> path;

    static constexpr auto fields = std::tuple{
        json::required("installed", &ToolState::installed),
        json::required("applied", &ToolState::applied),
        json::left_out("path", &ToolState::path),
    };
};

// Where `codex` is, as found: in PATH, else where installers put it. Never fails.
std::optional<std::filesystem::path> codex_cli_path();

// Where the user's versions of Node.js keep their programs, the newest first. Never fails.
std::vector<std::filesystem::path> nvm_folders(const std::filesystem::path& home);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::dev_tools
