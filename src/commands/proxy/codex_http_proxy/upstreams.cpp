#include "commands/proxy/codex_http_proxy/upstreams.h"

#include "base/text.h"
#include "commands/codex/catalog/models.h"
#include "commands/codex/relay/relay.h"
#include "commands/proxy/codex_http_proxy/server.h"
#include "commands/proxy/codex_http_proxy/shared.h"

namespace desktop_lib::commands::codex_http_proxy {

const CatalogRoute* find_route(const std::vector<CatalogRoute>& routes, std::string_view key) {
    const auto route = std::ranges::find(routes, key, &CatalogRoute::relay_key);
    return route == routes.end() ? nullptr : &*route;
}

std::optional<CatalogMatch> resolve_catalog_route(const std::vector<CatalogRoute>& routes,
                                                  const std::optional<std::string>& model) {
    if (!model) return std::nullopt;
    const auto parts = codex_catalog::decode_slug(*model);
    if (!parts) return std::nullopt;
    const auto* route = find_route(routes, parts->relay_key);
    if (!route) return std::nullopt;
    return CatalogMatch{route->upstream, std::string(parts->model)};
}

// ---- Commands

namespace {

void check_relay_service(const ProxyUpstreamConfig& config) {
    if (!codex::is_safe_base_url(config.base_url)) {
        throw Failure("自定义 API 地址不合法，已拒绝更新");
    }
    if (text::trim(config.api_key).empty()) throw Failure("自定义中转配置不完整，已拒绝更新");
}

ProxyShared& running(const std::shared_ptr<ProxyShared>& proxy) {
    if (!proxy) throw Failure("本地代理未在运行");
    return *proxy;
}

}  // namespace

void update_codex_proxy_upstream(const ProxyUpstreamConfig& config) {
    if (!codex::is_safe_base_url(config.base_url)) {
        throw Failure("上游地址不合法，已拒绝更新");
    }
    const auto proxy = running_proxy();
    running(proxy).upstream.with([&](auto& upstream) { upstream = config; });
}

void check_upstream_override(const std::optional<ProxyUpstreamConfig>& config) {
    if (!config) return;
    check_relay_service(*config);
    if (config->model_override) throw Failure("自定义中转配置不完整，已拒绝更新");
}

void check_catalog_routes(const std::vector<CatalogRoute>& routes) {
    std::set<std::string_view> keys;
    for (const auto& [key, upstream] : routes) {
        if (text::trim(key).empty()) throw Failure("线路标识为空，已拒绝更新");
        if (key.contains("--") || key.contains(':')) {
            throw Failure("线路标识不合法，已拒绝更新");
        }
        if (upstream) check_relay_service(*upstream);
        keys.insert(key);
    }
    if (keys.size() < routes.size()) throw Failure("线路标识重复，已拒绝更新");
}

void set_codex_proxy_upstream_override(const std::optional<ProxyUpstreamConfig>& config) {
    check_upstream_override(config);
    const auto proxy = running_proxy();
    running(proxy).upstream_override.with([&](auto& upstream) { upstream = config; });
}

void set_codex_catalog_routes(const std::vector<CatalogRoute>& routes) {
    check_catalog_routes(routes);
    const auto proxy = running_proxy();
    running(proxy).catalog_routes.with([&](auto& present) { present = routes; });
}

}  // namespace desktop_lib::commands::codex_http_proxy
