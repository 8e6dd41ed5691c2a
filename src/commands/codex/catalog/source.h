#pragma once

#include <filesystem>

#include "bridge/app.h"
#include "commands/codex/catalog/models.h"

namespace desktop_lib::commands::codex_catalog {

// A file as it was when somebody looked.
struct Stamp {
    std::string path;
    std::uint64_t len = 0;
    std::uint64_t modified_nanos = 0;

    bool operator==(const Stamp&) const = default;
};
Stamp stamp_of(const std::filesystem::path& path);

// Codex's own list of models.
struct Source {
    std::optional<std::filesystem::path> executable;
    json::Array models;
    // Set when the installed Codex didn't tell its list: the version of what stands in for it.
    std::optional<std::string> fallback_version;
};

// Asks the installed Codex, unless it is the one that has told before. Never fails. Blocks.
Source read_source(App& app);

}  // namespace desktop_lib::commands::codex_catalog
