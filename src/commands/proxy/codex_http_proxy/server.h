#pragma once

#include <memory>

#include "bridge/commands.h"
#include "commands/proxy/codex_http_proxy/upstreams.h"

// The proxy: a server on this computer that Codex uses as its model service. It chooses an upstream
// for each request, sends the request there and passes the response back.
namespace desktop_lib::commands::codex_http_proxy {

struct ProxyShared;

struct StartCodexProxyOptions {
    std::optional<ProxyUpstreamConfig> upstream;
    // The relay service that answers in place of `upstream`, and the catalog routes. Both have no
    // effect if the proxy is already running: then call `set_codex_proxy_upstream_override` and
    // `set_codex_catalog_routes`.
    std::optional<ProxyUpstreamConfig> upstream_override;
    std::vector<CatalogRoute> catalog_routes;
    std::optional<std::uint16_t> preferred_port;

    static constexpr auto fields = std::tuple{
        json::optional("upstream", &StartCodexProxyOptions::upstream),
        json::optional("upstreamOverride", &StartCodexProxyOptions::upstream_override),
        json::defaulted("catalogRoutes", &StartCodexProxyOptions::catalog_routes),
        json::optional("preferredPort", &StartCodexProxyOptions::preferred_port),
    };
};

struct CodexProxyStatus {
    bool running = false;
    std::optional<std::uint16_t> port;
    std::optional<std::string> local_token;  // Codex has to send this token.
    std::optional<std::string> generation;   // Differs at every start.
    bool upstream_configured = false;
    std::uint64_t requests_total = 0;
    std::uint32_t requests_active = 0;
    std::optional<std::uint32_t> max_concurrency;

    static constexpr auto fields = std::tuple{
        json::required("running", &CodexProxyStatus::running),
        json::optional("port", &CodexProxyStatus::port),
        json::optional("localToken", &CodexProxyStatus::local_token),
        json::optional("generation", &CodexProxyStatus::generation),
        json::required("upstreamConfigured", &CodexProxyStatus::upstream_configured),
        json::required("requestsTotal", &CodexProxyStatus::requests_total),
        json::required("requestsActive", &CodexProxyStatus::requests_active),
        json::optional("maxConcurrency", &CodexProxyStatus::max_concurrency),
    };
};

// Starts the proxy, or changes the upstream of the running one. Blocks. `app` may be null in tests.
CodexProxyStatus start_codex_proxy(App* app, const StartCodexProxyOptions& options);
// Stops the proxy, if it is running. Requests have two seconds to end. Blocks.
void stop_codex_proxy();

CodexProxyStatus codex_proxy_status();
bool is_running();

// Returns the state of the running proxy, or null.
std::shared_ptr<ProxyShared> running_proxy();

void on_start(App& app);
void on_exit(App& app);
void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_http_proxy
