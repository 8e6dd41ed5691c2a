/*
 * Tests text from outside with plain string comparisons, without touching the disk, before it may
 * become an id, a checksum or a path. A package path is split at its slashes, and each part goes
 * through the same component test as a single local name, so both refuse the same characters and
 * device names. Nothing bad is repaired; only a display name is trimmed.
 */
#include "commands/skills/skill_hub/names.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "base/failure.h"
#include "base/text.h"

namespace desktop_lib::commands::skill_hub {

namespace {

bool is_lower_or_digit(char byte) {
    return (byte >= 'a' && byte <= 'z') || (byte >= '0' && byte <= '9');
}

bool is_hex_digit(char byte) {
    return (byte >= 'a' && byte <= 'f') || (byte >= '0' && byte <= '9');
}

// Returns whether Windows reserves the name for a device, such as "aux" or "com1.txt". Packages
// have to work on every system.
bool windows_reserved_component(std::string_view name) {
    // The stem ends at the first dot, so "Lpt9.tar.gz" gives "lpt9" and is refused, while
    // "console" passes.
    const auto stem = text::lower_ascii(name.substr(0, name.find('.')));
    if (stem == "con" || stem == "prn" || stem == "aux" || stem == "nul") return true;
    return stem.size() == 4 && (stem.starts_with("com") || stem.starts_with("lpt")) &&
           stem[3] >= '1' && stem[3] <= '9';
}

bool safe_component(std::string_view name) {
    // The length 4 keeps the NUL byte in the character set, which would otherwise end before it.
    return !name.empty() && name != "." && name != ".." && !name.ends_with(' ') &&
           !name.ends_with('.') && name.find_first_of(std::string_view("/\\:\0", 4)) == name.npos &&
           std::ranges::none_of(text::characters(name), text::is_control) &&
           !windows_reserved_component(name);
}

}  // namespace

bool valid_id(std::string_view id) {
    return !id.empty() && id.size() <= 64 && id.front() != '-' && id.back() != '-' &&
           std::ranges::all_of(id,
                               [](char byte) { return byte == '-' || is_lower_or_digit(byte); });
}

bool valid_checksum(std::string_view checksum) {
    constexpr std::string_view start = "sha256:";
    return checksum.starts_with(start) && checksum.size() == start.size() + 64 &&
           std::ranges::all_of(checksum.substr(start.size()), is_hex_digit);
}

bool safe_package_path(std::string_view path) {
    // The marker is refused only at the top of the package, where it would mark the folder as
    // Korvel's.
    if (path.empty() || path.size() > 1024 || path == marker_file) return false;
    if (std::ranges::count(path, '/') >= 32) return false;
    // A leading, trailing or doubled slash gives an empty component, which is refused, so absolute
    // paths fail here too.
    return std::ranges::all_of(path | std::views::split('/'), [](const auto& component) {
        return safe_component(std::string_view(component));
    });
}

bool safe_local_component(std::string_view name) {
    return name.size() <= 255 && safe_component(name);
}

std::optional<std::string> safe_display_name(const std::optional<std::string>& name) {
    if (!name) return {};
    const auto trimmed = text::trim(*name);
    if (trimmed.empty() || trimmed.size() > 256) return {};
    if (std::ranges::any_of(text::characters(trimmed), text::is_control)) return {};
    return std::string(trimmed);
}

}  // namespace desktop_lib::commands::skill_hub
