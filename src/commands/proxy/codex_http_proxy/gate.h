#pragma once

#include "commands/proxy/codex_http_proxy/request.h"

// The first stage of a request: who may pass.
namespace desktop_lib::commands::codex_http_proxy {

// Refuses the request, or reads it whole. Nothing when it was refused.
Task<std::optional<IncomingRequest>> admit(ProxyShared& proxy, http::Exchange& exchange);

}  // namespace desktop_lib::commands::codex_http_proxy
