#pragma once

#include "commands/proxy/codex_http_proxy/request.h"
#include "net/http_client.h"

// The way of a request through the proxy: past the gate, to an upstream, and the answer back.
namespace desktop_lib::commands::codex_http_proxy {

// Answers a request of Codex.
Task<void> forward(ProxyShared& proxy, http::Exchange& exchange);

// The reasons of a failure, from the outermost inwards.
std::string err_chain(const http::RequestError& error);

}  // namespace desktop_lib::commands::codex_http_proxy
