#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// Paths by their components.
//
// The comparisons don't touch the disk: "//", a "/" at the end and a "." inside do not count, ".."
// is a component like any other. (std::filesystem takes "/a/b/" and "/a/b" for different.)
namespace korvel::paths {

using Path = std::filesystem::path;

// "/" comes first in an absolute path. Made for comparing and sorting.
std::vector<std::string> components(const Path& path);
bool same(const Path& a, const Path& b);
// The folder itself counts as inside. Nothing is inside a folder without a name.
bool is_inside(const Path& path, const Path& folder);

// The last component; nothing for "/", ".." and the empty path.
std::optional<std::string> name_of(const Path& path);
// The path without its last component; nothing for "/" and the empty path.
std::optional<Path> parent_of(const Path& path);
// The path as text for people and JSON; bytes that are no UTF-8 become U+FFFD.
std::string text_of(const Path& path);

// The absolute path without links and "..". Fails with the system's reason.
Path canonical(const Path& path);
// Where somebody who writes there would write: links are followed, also one that leads to nothing
// yet. What doesn't exist keeps its name.
Path destination(const Path& path);
// Whether the path leads to something inside the folder once all links are followed. Outside text
// that names a file needs this check besides every rule on the text. False when one doesn't exist.
bool leads_inside(const Path& path, const Path& folder);

// The user's home folder: $HOME, else what the system's user list says.
std::optional<Path> home_folder();

}  // namespace korvel::paths
