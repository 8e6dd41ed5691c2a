#pragma once

#include <filesystem>

#include "base/json/json.h"

namespace desktop_lib::commands::codex_catalog {

// Asks Codex's app-server for all models, including hidden ones, and returns the entries of its
// response. Codex uses the configuration in `codex_home`. Throws a Failure with a message for the
// user. Blocks for up to a minute.
json::Array query_model_list(const std::filesystem::path& executable,
                             const std::filesystem::path& codex_home);

}  // namespace desktop_lib::commands::codex_catalog
