#pragma once

#include <filesystem>
#include <string_view>

namespace korvel_p2p {

// The messages for the steps that can fail: creating the folder, writing the temporary file, and
// putting it in the place of the old one. "{}" stands for the folder or file.
struct WriteFailures {
    std::string_view folder, file, place;
};
// Replaces the whole file by one with this text, which only its owner can read. Until then, the
// text is in a temporary file with the given extension. Throws a Failure with one of the messages
// and its cause, joined by ": ".
void replace_file(const std::filesystem::path& path, std::string_view extension,
                  std::string_view text, const WriteFailures& failures);

}  // namespace korvel_p2p
