#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// Functions for paths and their components.
//
// The comparisons don't access the disk. They ignore "//", a "/" at the end and a "." inside, and
// treat ".." like any other component. (std::filesystem says that "/a/b/" and "/a/b" differ.)
namespace korvel::paths {

using Path = std::filesystem::path;

// Splits a path, for comparing and sorting. The first component of an absolute path is "/".
std::vector<std::string> components(const Path& path);
bool same(const Path& a, const Path& b);
// Returns true for the folder itself, too. Returns false if `folder` is empty.
bool is_inside(const Path& path, const Path& folder);

// Returns the last component, or nothing for "/", ".." and the empty path.
std::optional<std::string> name_of(const Path& path);
// Returns the path without its last component, or nothing for "/" and the empty path.
std::optional<Path> parent_of(const Path& path);
// Returns the path as text for users and JSON. Bytes that aren't UTF-8 become U+FFFD.
std::string text_of(const Path& path);

// Returns the absolute path without links and "..". Throws a SystemFailure.
Path canonical(const Path& path);
// Returns the path that writing to `path` would really change or create. Follows links, even one to
// a file that doesn't exist yet.
Path destination(const Path& path);
// Returns whether the path is inside the folder once all links are followed. Returns false if
// either doesn't exist. Check this for every path that comes from outside, even if its text has
// already been checked.
bool leads_inside(const Path& path, const Path& folder);

// Returns the user's home folder: $HOME, or else the folder in the system's user database.
std::optional<Path> home_folder();

}  // namespace korvel::paths
