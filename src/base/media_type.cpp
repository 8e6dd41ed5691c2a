/*
 * Recognises a file format by fixed bytes at its start: plain signatures first, then the formats
 * that are told apart by four brand bytes at offset 8.
 */
#include "base/media_type.h"

namespace korvel {

std::string_view mime_of_content(std::string_view head) {
    using namespace std::string_view_literals;
    if (head.starts_with("\x89PNG\r\n\x1a\n")) return "image/png";
    if (head.starts_with("\xFF\xD8\xFF")) return "image/jpeg";
    if (head.starts_with("GIF87a") || head.starts_with("GIF89a")) return "image/gif";
    if (head.starts_with("%PDF-")) return "application/pdf";
    if (head.starts_with("BM")) return "image/bmp";
    // The checks below read bytes 4 to 11, and `substr` throws if it starts beyond the end.
    if (head.size() < 12) return "";

    const auto brand = head.substr(8, 4);
    if (head.starts_with("RIFF") && brand == "WEBP") return "image/webp";
    if (head.substr(4, 4) != "ftyp") return "";
    if (brand == "qt  ") return "video/quicktime";
    if (brand == "mif1" || brand == "msf1") return "image/heif";
    for (const auto heic : {"heic"sv, "heix"sv, "heim"sv, "heis"sv, "hevc"sv}) {
        if (brand == heic) return "image/heic";
    }
    // Other brands, such as "isom", count as MP4.
    return "video/mp4";
}

}  // namespace korvel
