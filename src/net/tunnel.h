#pragma once

#include "net/http_client.h"
#include "net/http_server.h"
#include "net/websocket.h"

namespace korvel::http {

// Answers a CONNECT request: connects to its target ("host:port"), through the proxy if there is
// one, and copies bytes both ways until the connection ends. Returns false if it can't connect. The
// request is still unanswered then, and the caller may try another proxy.
Task<bool> carry_tunnel(Exchange& exchange, ProxyChoice proxy,
                        std::chrono::milliseconds connect_timeout);

// Answers a CONNECT request. `server` is a WebSocket whose other end has already connected to the
// request's target. Binary messages carry the bytes in both directions, until either side ends.
Task<void> carry_tunnel(Exchange& exchange, WebSocket& server);

}  // namespace korvel::http
