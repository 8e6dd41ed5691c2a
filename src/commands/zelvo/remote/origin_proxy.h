#pragma once

#include <optional>
#include <string>

namespace desktop_lib::commands::remote {

// Checks the HTTP head of a request to a Codex app-server. Returns nothing if the request doesn't
// come from one of Korvel's own pages, or if its path doesn't contain the token. Otherwise, returns
// the head to send to the app-server, without the token and without the "Origin" header. The
// app-server would refuse a request with that header.
std::optional<std::string> admitted_head(const std::string& head, const std::string& token);

}  // namespace desktop_lib::commands::remote
