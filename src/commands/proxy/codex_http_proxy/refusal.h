#pragma once

#include "commands/proxy/proxy_event.h"
#include "net/http_server.h"

// Error responses from the proxy itself.
namespace desktop_lib::commands::codex_http_proxy {

struct Refusal {
    int status;
    std::string type;     // For programs.
    std::string message;  // For the user.
    std::optional<ProxyFailure> failure = std::nullopt;
    std::string error = {};  // For the log, if `type` doesn't tell enough.
};
Task<void> refuse(http::Exchange& exchange, Refusal refusal);

// Returns the refusal of a request that is too large. Its message, which Codex shows, advises the
// user to begin a new thread.
Refusal too_large(ProxyFailure failure);

}  // namespace desktop_lib::commands::codex_http_proxy
