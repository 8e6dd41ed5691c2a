#pragma once

#include <optional>

#include "net/http.h"

namespace desktop_lib::commands::codex_http_proxy {

// Returns the value of the first header with this name. Returns nothing if it contains bytes other
// than visible ASCII characters, blanks and tabs.
inline std::optional<std::string_view> visible_header(const korvel::http::Headers& headers,
                                                      std::string_view name) {
    const auto* value = headers.find(name);
    const auto is_visible = [](unsigned char c) { return c == '\t' || (c >= ' ' && c < 0x7f); };
    if (!value || !std::ranges::all_of(*value, is_visible)) return std::nullopt;
    return *value;
}

}  // namespace desktop_lib::commands::codex_http_proxy
