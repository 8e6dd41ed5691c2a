#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace desktop_lib::commands::automation {

using Path = std::filesystem::path;

// A file that we install among the user's own files. A marker line in it shows that it is ours: we
// never replace or delete a file without that line, nor a symbolic link. Throws Failures that the
// user can read.
class OwnedFile {
 public:
    struct Rules {
        std::vector<std::string> marker_lines;  // The file needs only one of these lines.
        bool has_own_folder = false;            // If true, the folder must not be a link either.
        const char *is_link, *is_foreign;       // Messages for the user.
    };

    OwnedFile(Path path, Rules rules) : path_(std::move(path)), rules_(std::move(rules)) {}

    const Path& path() const { return path_; }
    bool owns(std::string_view text) const;

    // Returns the file's text, or nothing if there is no file.
    std::optional<std::string> read() const;
    // Creates or replaces the file, and creates missing folders.
    void write(const std::string& text) const;
    // Deletes the file if it exists. If the file has a folder of its own (`has_own_folder`), also
    // deletes that folder, unless it contains other files.
    void remove() const;

 private:
    // Returns why the file may not be replaced, or nothing if it may.
    std::optional<std::string> obstacle() const;

    Path path_;
    Rules rules_;
};

// Returns the user's home folder. Throws a Failure that the user can read if there is none.
Path user_home();

}  // namespace desktop_lib::commands::automation
