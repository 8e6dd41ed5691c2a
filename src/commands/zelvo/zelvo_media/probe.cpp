/*
 * Finds out a media file's type and, for some picture formats, its width and height, without
 * decoding the picture. `probe` reads only the start of the file, takes the type from the content
 * or else from the name, and then picks the size reader for that type. The readers work on the
 * bytes already read and return nothing if these are too few, so a file can have a known type but
 * no known size. One table links extensions and types and is searched in both directions.
 */
#include "commands/zelvo/zelvo_media/probe.h"

#include "base/files.h"
#include "base/media_type.h"
#include "base/paths.h"
#include "base/text.h"

namespace desktop_lib::commands::zelvo_media {

namespace {

constexpr std::uint64_t largest_file = 32 << 20;
// In a JPEG file, long segments may come before the picture's size. If it lies beyond this limit,
// the size stays unknown.
constexpr std::uint64_t longest_head = 64 << 10;

struct Extension {
    std::string_view name, mime;
};
// If a type has several extensions, `extension_of` returns the first.
constexpr Extension extensions[] = {
    {"png", "image/png"},       {"jpg", "image/jpeg"},        {"jpeg", "image/jpeg"},
    {"gif", "image/gif"},       {"webp", "image/webp"},       {"heic", "image/heic"},
    {"heif", "image/heif"},     {"bmp", "image/bmp"},         {"svg", "image/svg+xml"},
    {"pdf", "application/pdf"}, {"txt", "text/plain"},        {"md", "text/markdown"},
    {"csv", "text/csv"},        {"json", "application/json"}, {"mp4", "video/mp4"},
    {"mov", "video/quicktime"}, {"mp3", "audio/mpeg"},        {"wav", "audio/wav"},
    {"m4a", "audio/mp4"},
};

std::string_view mime_of_name(const std::filesystem::path& path) {
    const auto name = std::filesystem::path(paths::name_of(path).value_or("")).extension().native();
    // Drops the dot, so ".TXT" becomes "txt". An empty extension has no dot to drop, and starting
    // at 1 would then throw. A file called just ".png" has no extension by the rules of
    // std::filesystem.
    const auto wanted = text::lower_ascii(std::string_view(name).substr(name.empty() ? 0 : 1));
    const auto* found = std::ranges::find(extensions, wanted, &Extension::name);
    return found == std::end(extensions) ? "" : found->mime;
}

// ---- The size of pictures, from the start of their files

struct Size {
    std::uint32_t width, height;
};

std::uint32_t big_endian(std::string_view bytes) {
    std::uint32_t number = 0;
    // The bytes must be unsigned, or those above 0x7F would become negative and spoil the higher
    // bits. For example, 01 02 gives 1 * 256 + 2 = 258. Up to four bytes fit.
    for (const unsigned char byte : bytes) number = number << 8 | byte;
    return number;
}
std::uint32_t little_endian(std::string_view bytes) {
    return big_endian(std::string(bytes.rbegin(), bytes.rend()));
}

std::optional<Size> size_of_bmp(std::string_view head) {
    // The width is at byte 18 and the height at byte 22, four bytes each.
    if (head.size() < 26) return {};
    const auto length = [](std::uint32_t number) {
        // A negative number only means that the picture's rows are stored from top to bottom.
        const auto value = static_cast<std::int32_t>(number);
        // Subtracting without a sign avoids overflow: 0xFFFFFF9C, which is -100, gives 100.
        return value < 0 ? 0 - number : number;
    };
    // This is the one negative number that stays the same when negated, so it can't be a size.
    constexpr std::uint32_t impossible = 1u << 31;
    const Size size{length(little_endian(head.substr(18, 4))),
                    length(little_endian(head.substr(22, 4)))};
    if (size.width == impossible || size.height == impossible) return {};
    return size;
}

std::optional<Size> size_of_webp(std::string_view head) {
    if (head.size() < 25 || head.substr(12, 3) != "VP8") return {};
    const auto number = [&](std::size_t start, std::size_t count) {
        return little_endian(head.substr(start, count));
    };
    constexpr std::uint32_t mask = 0x3FFF;
    if (head[15] == 'L') {
        // Width and height are stored minus 1 in 14 bits each, one after the other. The bytes 0F
        // C0 07 00 give 0x7C00F: its low 14 bits are 15, the next 14 are 31, so the picture is
        // 16x32.
        const auto both = number(21, 4);
        return Size{(both & mask) + 1, (both >> 14 & mask) + 1};
    }
    if (head.size() < 30) return {};
    // The upper two bits of each number are a scaling hint, not part of the size: 0x4010 means 16.
    if (head[15] == ' ') return Size{number(26, 2) & mask, number(28, 2) & mask};
    // Here each number has three whole bytes and is again stored minus 1.
    if (head[15] == 'X') return Size{number(24, 3) + 1, number(27, 3) + 1};
    return {};
}

// Skips the segments of a JPEG file until the one that contains the picture's size.
std::optional<Size> size_of_jpeg(std::string_view head) {
    // Starts behind the two bytes that open every JPEG file. The condition keeps all reads below,
    // up to byte i + 8, within the head.
    for (std::size_t i = 2; i + 9 < head.size();) {
        const auto mark = static_cast<unsigned char>(head[i + 1]);
        // These marks have no length after them, so the search moves on byte by byte.
        const bool stands_alone = mark == 0xFF || mark == 0x01 || (mark >= 0xD0 && mark <= 0xD9);
        if (head[i] != '\xFF' || stands_alone) {
            ++i;
        } else if (mark >= 0xC0 && mark <= 0xCF && mark != 0xC4 && mark != 0xC8 && mark != 0xCC) {
            // The height comes before the width.
            return Size{big_endian(head.substr(i + 7, 2)), big_endian(head.substr(i + 5, 2))};
        } else {
            // The length counts its own two bytes but not the two of the mark, so a length of 4
            // moves on by 6. Even a length of 0 moves on by 2, so the loop ends.
            i += 2 + big_endian(head.substr(i + 2, 2));
        }
    }
    return {};
}

std::optional<Size> size_of(std::string_view mime, std::string_view head) {
    if (mime == "image/jpeg") return size_of_jpeg(head);
    if (mime == "image/webp") return size_of_webp(head);
    if (mime == "image/bmp") return size_of_bmp(head);
    if (mime == "image/gif" && head.size() >= 10) {
        return Size{little_endian(head.substr(6, 2)), little_endian(head.substr(8, 2))};
    }
    // The size is at these positions only if the first chunk is IHDR.
    if (mime == "image/png" && head.size() >= 24 && head.substr(12, 4) == "IHDR") {
        return Size{big_endian(head.substr(16, 4)), big_endian(head.substr(20, 4))};
    }
    return {};
}

}  // namespace

std::optional<ProbedMedia> probe(const std::filesystem::path& path) {
    try {
        const files::Reader file(path);
        const auto size = file.size();
        // Checked before anything is read. A file of exactly 32 MiB is still accepted.
        if (size == 0 || size > largest_file) return {};
        const auto head = file.read(0, std::min(size, longest_head));

        // The content comes first, so a JPEG picture called photo.png is reported as image/jpeg.
        // The name helps with types such as plain text, whose content has no signature.
        std::string_view mime = mime_of_content(head);
        if (mime.empty()) mime = mime_of_name(path);
        if (mime.empty()) return {};
        ProbedMedia media{.mime = std::string(mime), .size = size};
        if (const auto picture = size_of(mime, head)) {
            media.width = picture->width;
            media.height = picture->height;
        }
        return media;
    } catch (const SystemFailure&) {
        // A missing file or a folder ends here as well.
        return {};
    }
}

std::string_view extension_of(std::string_view mime) {
    const auto* found = std::ranges::find(extensions, mime, &Extension::mime);
    return found == std::end(extensions) ? "bin" : found->name;
}

std::string display_name(const std::filesystem::path& path, std::string_view mime) {
    const auto name = paths::name_of(path).value_or("");
    // The name is shortened before it is trimmed, so a space left at the cut disappears too.
    // Invalid UTF-8 and blank names both end up empty and get the generated name.
    const auto shown =
        text::is_valid_utf8(name) ? text::trim(text::first_characters(name, 120)) : "";
    return shown.empty() ? fmt::format("codex-media.{}", extension_of(mime)) : std::string(shown);
}

}  // namespace desktop_lib::commands::zelvo_media
