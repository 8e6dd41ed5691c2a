#pragma once

#include <filesystem>

#include "bridge/app.h"
#include "commands/codex/catalog/models.h"

namespace desktop_lib::commands::codex_catalog {

// Identifies the state of a file: if the file changes, so does its stamp.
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
    // Set if the installed Codex hasn't returned its models. Then `models` is an older or built-in
    // list, and this is the version of Codex from which that list comes.
    std::optional<std::string> fallback_version;
};

// Asks the installed Codex for its models. Reuses its last response until the program changes.
// Never throws. Blocks.
Source read_source(App& app);

}  // namespace desktop_lib::commands::codex_catalog
