#pragma once

#include <optional>

#include "net/http.h"

namespace desktop_lib::commands::codex_http_proxy {

// The value of the header's first line; nothing when it holds other bytes than visible ones.
inline std::optional<std::string_view> visible_header(const korvel::http::Headers& headers,
                                                      std::string_view name) {
    const auto* value = headers.find(name);
    const auto is_visible = [](unsigned char c) { return c == '\t' || (c >= ' ' && c < 0x7f); };
    if (!value || !std::ranges::all_of(*value, is_visible)) return std::nullopt;
    return *value;
}

}  // namespace desktop_lib::commands::codex_http_proxy
