#pragma once

#include <filesystem>
#include <string_view>

namespace korvel_p2p {

// The error messages for the three steps of `replace_file`: creating the folder, writing the
// temporary file, and replacing the old file with the temporary one. "{}" stands for the path.
struct WriteFailures {
    std::string_view folder, file, place;
};
// Writes the text to a private temporary file with this extension, and then replaces the file at
// `path` with the temporary one. Throws a Failure with the message for the step that failed, and
// the cause.
void replace_file(const std::filesystem::path& path, std::string_view extension,
                  std::string_view text, const WriteFailures& failures);

}  // namespace korvel_p2p
