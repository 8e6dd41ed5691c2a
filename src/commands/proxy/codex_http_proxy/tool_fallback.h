#pragma once

#include "commands/proxy/codex_http_proxy/request.h"
#include "net/http_client.h"

// Requests for pictures and searches follow their conversation to services that may not know them.
// What such a service can't do, the default upstream is asked for.
namespace desktop_lib::commands::codex_http_proxy::tool_fallback {

// Whether the request may be sent a second time. `routed`: now it goes elsewhere than to the
// default upstream.
bool eligible(ProxyShared& proxy, const IncomingRequest& request, bool routed);

// Why the default upstream should be asked after this answer, for the log. Nothing when the client
// is to get it: then it is whole, though some of it was read.
Task<std::optional<std::string>> inspect_rejection(std::unique_ptr<http::Stream>& answer);

}  // namespace desktop_lib::commands::codex_http_proxy::tool_fallback
