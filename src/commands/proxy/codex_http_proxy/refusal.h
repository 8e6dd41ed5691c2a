#pragma once

#include "base/failure.h"
#include "net/http_server.h"

// The answers of the proxy's own, for requests that get none from an upstream.
namespace desktop_lib::commands::codex_http_proxy {

struct Refusal {
    int status;
    std::string type;     // For programs.
    std::string message;  // For the user.
    std::optional<std::string> failure = std::nullopt;
    std::string error = {};  // For the log, where the type does not tell enough.
};
Task<void> refuse(http::Exchange& exchange, Refusal refusal);

// Codex shows it when a conversation has grown too long.
Refusal too_large(std::string failure);

}  // namespace desktop_lib::commands::codex_http_proxy
