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
    // Both or neither.
    std::optional<std::uint32_t> width, height;
};

// Nothing for what is no media file of 1 byte to 32 MiB. The content decides, the name only where
// the content doesn't tell. Reads the first 64 KiB at most.
std::optional<ProbedMedia> probe(const std::filesystem::path& path);

// "jpg" for "image/jpeg"; "bin" for a type that `probe` never gives.
std::string_view extension_of(std::string_view mime);

// The file's name, or one made up where it has none to show.
std::string display_name(const std::filesystem::path& path, std::string_view mime);

}  // namespace desktop_lib::commands::zelvo_media
