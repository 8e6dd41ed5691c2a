/*
 * Turns a Failure thrown while reading or parsing a file into an empty result.
 */
#include "base/json/json_file.h"

#include "base/files.h"

namespace korvel::json {

std::optional<Value> try_parse_file(const std::filesystem::path& file) {
    try {
        return parse(files::read(file));
    } catch (const Failure&) {
        return std::nullopt;
    }
}

}  // namespace korvel::json
