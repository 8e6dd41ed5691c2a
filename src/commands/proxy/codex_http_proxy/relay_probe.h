#pragma once

#include "base/json/records.h"
#include "net/task.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace korvel;

// The result of a small test request, which goes through the proxy to the model, as Codex's
// requests do.
struct ProxyProbeResult {
    bool proxy_running = false;
    bool local_unreachable = false;  // The proxy didn't respond.
    std::optional<std::uint16_t> status;
    std::optional<std::string> failure, gate;  // The codes of the proxy and of the gateway.
    std::optional<std::string> error_type, detail;
    std::optional<std::string> request_id;
    std::optional<std::string> raw_error;  // The cause of the proxy's newest failure.

    static constexpr auto fields = std::tuple{
        json::required("proxyRunning", &ProxyProbeResult::proxy_running),
        json::required("localUnreachable", &ProxyProbeResult::local_unreachable),
        json::optional("status", &ProxyProbeResult::status),
        json::optional("failure", &ProxyProbeResult::failure),
        json::optional("gate", &ProxyProbeResult::gate),
        json::optional("errorType", &ProxyProbeResult::error_type),
        json::optional("detail", &ProxyProbeResult::detail),
        json::optional("requestId", &ProxyProbeResult::request_id),
        json::optional("rawError", &ProxyProbeResult::raw_error),
    };
};

// Sends a small test request through the proxy to the model. Called by the page that tests the
// connection.
Task<ProxyProbeResult> probe_relay_via_proxy(std::string model);

}  // namespace desktop_lib::commands::codex_http_proxy
