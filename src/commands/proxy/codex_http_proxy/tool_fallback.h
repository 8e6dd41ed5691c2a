#pragma once

#include "commands/proxy/codex_http_proxy/request.h"
#include "net/http_client.h"

// Requests for pictures and searches go to the same service as their thread. If a relay service
// can't serve them, they are sent to the default upstream.
namespace desktop_lib::commands::codex_http_proxy::tool_fallback {

// Returns whether the request may be sent to the default upstream if this attempt fails.
// `to_relay_service` says whether this attempt goes to another upstream.
bool eligible(ProxyShared& proxy, const IncomingRequest& request, bool to_relay_service);

// If the default upstream should get the request after this response, returns the reason for the
// log. Otherwise returns nothing, and the client gets the response. Nothing is missing from it
// then, although a part of it was read.
Task<std::optional<std::string>> inspect_rejection(std::unique_ptr<http::Stream>& response);

}  // namespace desktop_lib::commands::codex_http_proxy::tool_fallback
