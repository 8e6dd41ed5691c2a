#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/records.h"

// Where the proxy may send requests, and how addresses are put together.
namespace desktop_lib::commands::codex_http_proxy {

// So begin the keys of services that this program makes of signed-in accounts.
constexpr std::string_view account_key_start = "qozoauth-";

struct ProxyUpstreamConfig {
    std::string base_url;
    std::string api_key;
    std::optional<std::string> model_override;  // Written into the requests that go there.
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

// Codex asks for the models of other services as "<route key>--<model>".
struct CatalogRoute {
    std::string relay_key;
    std::optional<ProxyUpstreamConfig> upstream;  // Without one the default upstream serves it.

    static constexpr auto fields = std::tuple{
        json::required("relayKey", &CatalogRoute::relay_key),
        json::defaulted("upstream", &CatalogRoute::upstream),
    };
};

// The two parts of a routed model's name; nothing for any other name.
struct RoutedModel {
    std::string_view route_key, model;
};
std::optional<RoutedModel> routed_model(std::string_view name);

// Null when there is none.
const CatalogRoute* find_route(const std::vector<CatalogRoute>& routes, std::string_view key);

struct CatalogMatch {
    std::optional<ProxyUpstreamConfig> upstream;
    std::string model;  // The name under which that upstream knows it.
};
std::optional<CatalogMatch> resolve_catalog_route(const std::vector<CatalogRoute>& routes,
                                                  const std::optional<std::string>& model);

// Commands. They fail while the proxy does not run, and then change nothing.
void update_codex_proxy_upstream(const ProxyUpstreamConfig& config);
void set_codex_proxy_upstream_override(const std::optional<ProxyUpstreamConfig>& config);
void set_codex_catalog_routes(const std::vector<CatalogRoute>& routes);

}  // namespace desktop_lib::commands::codex_http_proxy
