#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/records.h"

// The upstreams to which the proxy can send requests.
namespace desktop_lib::commands::codex_http_proxy {

// An `api_key` with this prefix stands for one of the user's ChatGPT accounts, which then serves as
// the upstream.
constexpr std::string_view account_key_start = "qozoauth-";

struct ProxyUpstreamConfig {
    std::string base_url;
    std::string api_key;
    std::optional<std::string> model_override;  // The model's name for requests to this upstream.
    std::optional<std::string> relay_id;
    std::optional<std::string> label;

    bool operator==(const ProxyUpstreamConfig&) const = default;
    static constexpr auto fields = std::tuple{
        json::required("baseUrl", &ProxyUpstreamConfig::base_url),
        json::required("apiKey", &ProxyUpstreamConfig::api_key),
        json::defaulted("modelOverride", &ProxyUpstreamConfig::model_override),
        json::defaulted("relayId", &ProxyUpstreamConfig::relay_id),
        json::defaulted("label", &ProxyUpstreamConfig::label),
    };
};

// Where requests for models named "<relay key>--<model>" go.
struct CatalogRoute {
    std::string relay_key;
    std::optional<ProxyUpstreamConfig> upstream;  // Nothing for the default upstream.

    static constexpr auto fields = std::tuple{
        json::required("relayKey", &CatalogRoute::relay_key),
        json::defaulted("upstream", &CatalogRoute::upstream),
    };
};

// Returns null if there is no such route.
const CatalogRoute* find_route(const std::vector<CatalogRoute>& routes, std::string_view key);

struct CatalogMatch {
    std::optional<ProxyUpstreamConfig> upstream;
    std::string model;  // The name that this upstream uses.
};
std::optional<CatalogMatch> resolve_catalog_route(const std::vector<CatalogRoute>& routes,
                                                  const std::optional<std::string>& model);

// Throw a Failure if the proxy can't use this relay service in place of the default upstream, or
// these catalog routes.
void check_upstream_override(const std::optional<ProxyUpstreamConfig>& config);
void check_catalog_routes(const std::vector<CatalogRoute>& routes);

// Korvel's page calls these functions. They throw if the proxy isn't running.
void update_codex_proxy_upstream(const ProxyUpstreamConfig& config);
void set_codex_proxy_upstream_override(const std::optional<ProxyUpstreamConfig>& config);
void set_codex_catalog_routes(const std::vector<CatalogRoute>& routes);

}  // namespace desktop_lib::commands::codex_http_proxy
