#pragma once

#include <filesystem>

#include "base/json/json.h"

namespace korvel::json {

// For other programs' files. Nothing when there is none, or none that can be read. Blocks.
std::optional<Value> try_parse_file(const std::filesystem::path& file);

}  // namespace korvel::json
