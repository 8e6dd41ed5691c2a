#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace korvel::shell {

// The files of a folder, compressed and built into the program.
class EmbeddedFiles {
 public:
    struct File {
        std::string_view path;  // "/assets/logo.svg"
        std::size_t start, compressed_size, size;
    };

    EmbeddedFiles(const char* bytes, std::vector<File> files,
                  std::vector<std::string_view> script_hashes)
        : bytes_(bytes), files_(std::move(files)), script_hashes_(std::move(script_hashes)) {}

    // Returns the content of the file with exactly this path.
    std::optional<std::string> read(std::string_view path) const;
    bool contains(std::string_view path) const { return find(path) != nullptr; }

    // The hashes of all scripts, as a Content-Security-Policy lists them.
    const std::vector<std::string_view>& script_hashes() const { return script_hashes_; }

 private:
    const File* find(std::string_view path) const;

    const char* bytes_;
    std::vector<File> files_;
    std::vector<std::string_view> script_hashes_;
};

// Returns the files of the page that the windows show.
const EmbeddedFiles& embedded_page();

}  // namespace korvel::shell
