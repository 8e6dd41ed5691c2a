#pragma once

#include "base/guarded.h"
#include "commands/proxy/codex_http_proxy/assets.h"
#include "commands/proxy/codex_http_proxy/events.h"
#include "commands/proxy/codex_http_proxy/gateway.h"
#include "commands/proxy/codex_http_proxy/notices.h"
#include "commands/proxy/codex_http_proxy/refused_items.h"
#include "commands/proxy/codex_http_proxy/routing.h"
#include "commands/proxy/codex_http_proxy/upstreams.h"
#include "net/http_client.h"

namespace desktop_lib::commands::codex_http_proxy {

// What all requests share while the proxy runs. Callable from any thread. Code that needs several
// `Guarded` members at once must lock them in the order in which they are declared.
struct ProxyShared {
    EventSink sink;
    const std::string local_token;
    const std::string generation;

    Guarded<std::vector<CatalogRoute>> catalog_routes;
    Guarded<SessionRoutes> session_routes;
    Guarded<std::optional<ProxyUpstreamConfig>> upstream_override;
    Guarded<std::optional<ProxyUpstreamConfig>> upstream;  // The default upstream.
    Guarded<std::optional<GatewayCaps>> gateway_caps;
    Guarded<StoredAssets> stored_assets;
    Guarded<RefusedItems> refused_items;

    const http::Client client;
    ProxyStats stats;
    GateNotice gate_notice;
};

}  // namespace desktop_lib::commands::codex_http_proxy
