#pragma once

#include "net/http_client.h"
#include "net/http_server.h"

namespace korvel::http {

// Answers a CONNECT request: makes the connection that it asks for ("host:port"), through the proxy
// if there is one, and carries bytes both ways until it ends. False when there was no connection;
// the request has no answer then, and may try another way.
Task<bool> carry_tunnel(Exchange& exchange, ProxyChoice proxy,
                        std::chrono::milliseconds connect_limit);

}  // namespace korvel::http
