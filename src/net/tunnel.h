#pragma once

#include "net/http_client.h"
#include "net/http_server.h"
#include "net/websocket.h"

namespace korvel::http {

// Answers a CONNECT request: makes the connection that it asks for ("host:port"), through the proxy
// if there is one, and carries bytes both ways until it ends. False when there was no connection;
// the request has no answer then, and may try another way.
Task<bool> carry_tunnel(Exchange& exchange, ProxyChoice proxy,
                        std::chrono::milliseconds connect_limit);

// The same over a WebSocket whose other end has made the connection: its binary messages are the
// bytes. It ends when either side does.
Task<void> carry_tunnel(Exchange& exchange, WebSocket& server);

}  // namespace korvel::http
