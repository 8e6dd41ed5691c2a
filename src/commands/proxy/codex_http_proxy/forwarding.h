#pragma once

#include "commands/proxy/codex_http_proxy/request.h"
#include "net/http_client.h"

// Takes a request through the proxy: checks it, sends it to an upstream and passes the response
// back.
namespace desktop_lib::commands::codex_http_proxy {

// Handles a request from Codex until the response has been sent.
Task<void> forward(ProxyShared& proxy, http::Exchange& exchange);

// Returns the causes of an error as one text, the outermost first.
std::string err_chain(const http::RequestError& error);

}  // namespace desktop_lib::commands::codex_http_proxy
