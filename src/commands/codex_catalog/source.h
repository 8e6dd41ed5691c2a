#pragma once

#include <filesystem>

#include "commands/codex_catalog/models.h"
#include "lib/app.h"

namespace desktop_lib::commands::codex {

// The Codex executable whose models and version count: the first one that can be started, itself
// and not the script that starts it. Fails in full sentences. Blocks.
std::filesystem::path resolve_catalog_source_bin();

}  // namespace desktop_lib::commands::codex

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
