#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// What kind of media a file holds.
namespace desktop_lib::commands::zelvo_media {

struct ProbedMedia {
    std::string mime;
    std::uint64_t size = 0;  // bytes
    // In pixels. Either both are known or neither.
    std::optional<std::uint32_t> width, height;
};

// Returns the type and size of a media file, or nothing for other files, empty ones, and those
// above 32 MiB. Uses the file's name only if the content doesn't show the type. Reads at most 64
// KiB.
std::optional<ProbedMedia> probe(const std::filesystem::path& path);

// Returns the file name extension for a type: "jpg" for "image/jpeg", "bin" for an unknown type.
std::string_view extension_of(std::string_view mime);

// Returns the file's name, or a generated one if the name can't be shown.
std::string display_name(const std::filesystem::path& path, std::string_view mime);

}  // namespace desktop_lib::commands::zelvo_media
