#pragma once

#include "commands/proxy/codex_http_proxy/request.h"
#include "net/http_client.h"

// Requests for pictures and searches go to the same service as their thread. If a relay service
// can't serve them, they are sent to the default upstream.
namespace desktop_lib::commands::codex_http_proxy::tool_fallback {

// Returns whether the request may be sent to the default upstream if this attempt fails.
// `to_relay_service` says whether this attempt goes to a relay service.
bool eligible(ProxyShared& proxy, const IncomingRequest& request, bool to_relay_service);

// Decides whether the default upstream should get the request after a relay service has sent this
// response. If so, returns the reason, for the log. Otherwise returns nothing. The caller can then
// still pass on the whole response, even if this function has read a part of it.
Task<std::optional<std::string>> inspect_rejection(std::unique_ptr<http::Stream>& response);

}  // namespace desktop_lib::commands::codex_http_proxy::tool_fallback
