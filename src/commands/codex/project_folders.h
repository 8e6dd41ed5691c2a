#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/commands.h"

namespace desktop_lib::commands::codex {

// A folder that Codex has worked in.
struct ProjectFolder {
    std::string name, path;
    std::optional<std::string> trust_level;

    static constexpr auto fields = std::tuple{
        json::required("name", &ProjectFolder::name),
        json::required("path", &ProjectFolder::path),
        json::optional("trustLevel", &ProjectFolder::trust_level),
    };
};

// The folders that Codex's app shows, in its order; without the app those in "config.toml", by
// name. Each once, and only what still exists. Blocks. Fails when "config.toml" is broken.
std::vector<ProjectFolder> project_folders();

void add_project_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex
