#pragma once

#include <filesystem>

#include "base/json/json.h"

namespace korvel::json {

// For files of other programs. Returns nothing if the file can't be read or isn't JSON. Blocks.
std::optional<Value> try_parse_file(const std::filesystem::path& file);

}  // namespace korvel::json
