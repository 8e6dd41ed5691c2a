#pragma once

#include "commands/proxy/codex_http_proxy/request.h"

// The first stage of a request: checks whether the client may use the proxy, and reads the body.
namespace desktop_lib::commands::codex_http_proxy {

// Returns the whole request, or refuses it and returns nothing.
Task<std::optional<IncomingRequest>> admit(ProxyShared& proxy, http::Exchange& exchange);

}  // namespace desktop_lib::commands::codex_http_proxy
