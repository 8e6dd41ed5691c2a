#pragma once

#include "net/http_client.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace korvel;

// Returns the body of a response if it is short and arrives quickly, otherwise nothing. The
// response can still be passed on to the client: what was read is repeated.
Task<std::optional<std::string>> peek(std::unique_ptr<http::Stream>& response);

}  // namespace desktop_lib::commands::codex_http_proxy
