#pragma once

#include <optional>
#include <string>

namespace desktop_lib::commands::remote {

// Returns the head that the app-server gets for a request, or nothing to refuse the request. Only
// our own pages are admitted, and only with the token in the path. The new head contains neither
// the token nor the page's origin, because the app-server itself refuses all pages.
std::optional<std::string> admitted_head(const std::string& head, const std::string& token);

}  // namespace desktop_lib::commands::remote
