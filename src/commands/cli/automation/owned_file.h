#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace desktop_lib::commands::automation {

using Path = std::filesystem::path;

// A file that we put among the user's own. A line in it says that it is ours: one without that line
// is never replaced or removed, and a link stays what it is. Failures are sentences for the user.
class OwnedFile {
 public:
    struct Rules {
        std::vector<std::string> marker_lines;  // One of them is enough.
        bool has_own_folder = false;            // Then that may be no link either.
        const char *is_link, *is_foreign;       // What the user reads.
    };

    OwnedFile(Path path, Rules rules) : path_(std::move(path)), rules_(std::move(rules)) {}

    const Path& path() const { return path_; }
    bool owns(std::string_view text) const;

    // Nothing when there is no file.
    std::optional<std::string> read() const;
    // With the folders that it needs.
    void write(const std::string& text) const;
    // With its own folder, unless somebody else keeps something there. Fine when there is no file.
    void remove() const;

 private:
    // Why it may not be replaced, if so.
    std::optional<std::string> obstacle() const;

    Path path_;
    Rules rules_;
};

// The home folder; fails with a sentence for the user when there is none.
Path user_home();

}  // namespace desktop_lib::commands::automation
