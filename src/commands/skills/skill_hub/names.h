#pragma once

#include <optional>
#include <string>
#include <string_view>

// Checks names, paths and checksums of skills. They come from outside, and most become paths on the
// disk.
namespace desktop_lib::commands::skill_hub {

// Returns whether this can be a skill's id, such as "code-review". Its folder has the same name.
bool valid_id(std::string_view id);

// Returns whether this is "sha256:" with 64 lower-case hexadecimal digits.
bool valid_checksum(std::string_view checksum);

// Returns whether this is a safe path for a file in a package: it stays in the package's folder and
// works on every system.
bool safe_package_path(std::string_view path);

// Returns whether this can be the name of a single file or folder.
bool safe_local_component(std::string_view name);

// Returns the name without white space at its ends, or nothing if it can't be shown in one line.
std::optional<std::string> safe_display_name(const std::optional<std::string>& name);

// While Korvel installs a skill, a file with this name marks the skill's folder as Korvel's.
// Afterwards, a record outside of the folder does that (see OwnerMarker).
inline constexpr std::string_view marker_file = ".korvel-skill.json";

}  // namespace desktop_lib::commands::skill_hub
