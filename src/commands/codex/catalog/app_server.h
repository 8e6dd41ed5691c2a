#pragma once

#include <filesystem>

#include "base/json/json.h"

namespace desktop_lib::commands::codex_catalog {

// The models that this Codex offers with the configuration in that Codex home, hidden ones too, in
// the words of its app-server. Fails in full sentences. Blocks, 15 seconds at most.
json::Array query_model_list(const std::filesystem::path& executable,
                             const std::filesystem::path& codex_home);

}  // namespace desktop_lib::commands::codex_catalog
