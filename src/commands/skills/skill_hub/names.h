#pragma once

#include <optional>
#include <string>
#include <string_view>

// What the names of skills, their files and their checksums may look like. They come from outside
// and become paths on disk.
namespace desktop_lib::commands::skill_hub {

// The name by which the marketplace knows a skill; its folder has the same: "code-review".
bool valid_id(std::string_view id);

// "sha256:" and 64 lower-case digits.
bool valid_checksum(std::string_view checksum);

// A file's path inside a package: it can't leave the package's folder and works on every system.
bool safe_package_path(std::string_view path);

// The name of a single file or folder, such as the folder of a skill.
bool safe_local_component(std::string_view name);

// A name to show, without white space at its ends. Nothing when it can't be shown in one line.
std::optional<std::string> safe_display_name(const std::optional<std::string>& name);

// Lies in the folder of a skill that Korvel installed, if nothing else says so.
inline constexpr std::string_view marker_file = ".korvel-skill.json";

}  // namespace desktop_lib::commands::skill_hub
