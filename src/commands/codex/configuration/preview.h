#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/records.h"
#include "commands/codex/home.h"

// Codex's configuration files as the page shows them. Secrets are masked. Lines that Korvel writes
// have a mark, which says whether they still contain what Korvel expects.
namespace desktop_lib::commands::codex {

enum class MarkLevel { expected, mismatch };
constexpr auto json_names(MarkLevel) {
    return std::array{json::named("expected", MarkLevel::expected),
                      json::named("mismatch", MarkLevel::mismatch)};
}

struct CodexConfigLineMark {
    std::uint64_t line;  // The first line is 1.
    MarkLevel level;

    static constexpr auto fields = std::tuple{
        json::required("line", &CodexConfigLineMark::line),
        json::required("level", &CodexConfigLineMark::level),
    };
};

struct CodexConfigFilePreview {
    std::string path;
    bool exists = false, readable = false;
    std::string content;
    std::optional<std::string> error;
    bool truncated = false;
    std::vector<CodexConfigLineMark> line_marks;

    static constexpr auto fields = std::tuple{
        json::required("path", &CodexConfigFilePreview::path),
        json::required("exists", &CodexConfigFilePreview::exists),
        json::required("readable", &CodexConfigFilePreview::readable),
        json::required("content", &CodexConfigFilePreview::content),
        json::optional("error", &CodexConfigFilePreview::error),
        json::required("truncated", &CodexConfigFilePreview::truncated),
        json::required("lineMarks", &CodexConfigFilePreview::line_marks),
    };
};

// Reads a file of any format and masks its secrets. Leaves `line_marks` empty. Never throws.
CodexConfigFilePreview read_preview_file(const Path& path);

// Return a mark for each line that Korvel writes, which says whether the line still contains what
// Korvel last wrote there. `content` comes from a CodexConfigFilePreview.
std::vector<CodexConfigLineMark> config_line_marks(std::string_view content);
std::vector<CodexConfigLineMark> auth_line_marks(std::string_view content);

}  // namespace desktop_lib::commands::codex
