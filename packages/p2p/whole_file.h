#pragma once

#include <filesystem>
#include <string_view>

namespace korvel_p2p {

// What a failure says for each step, with a "{}" for the folder or file.
struct WriteFailures {
    std::string_view folder, file, place;
};
// Puts the text, readable by its owner only, into the place of the whole file. `extension` is that
// of the file in which it waits for that. Fails with a sentence and its cause, joined by ": ".
void replace_file(const std::filesystem::path& path, std::string_view extension,
                  std::string_view text, const WriteFailures& failures);

}  // namespace korvel_p2p
