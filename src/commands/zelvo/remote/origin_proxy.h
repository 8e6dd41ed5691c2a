#pragma once

#include <optional>
#include <string>

namespace desktop_lib::commands::remote {

// Who may reach an app-server: requests of our own pages that know its token. What the app-server
// gets in place of such a request's head, since it refuses every page and knows no token; nothing
// for all others.
std::optional<std::string> admitted_head(const std::string& head, const std::string& token);

}  // namespace desktop_lib::commands::remote
