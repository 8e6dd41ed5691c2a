#include "commands/proxy/codex_http_proxy/gateway.h"

#include "commands/network/network_route/network_route.h"
#include "commands/proxy/codex_http_proxy/paths.h"
#include "commands/proxy/codex_http_proxy/shared.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace std::chrono_literals;

namespace {

bool is_true(const json::Value& value) {
    return value.boolean().value_or(false);
}

// Asks the server of Korvel's model service which optional features it supports. Returns nothing if
// there is no usable answer.
Task<std::optional<json::Value>> fetch_caps(const http::Client& client, std::string_view base) {
    try {
        const auto response = co_await client.fetch(
            {.url = fmt::format("{}/api/gateway-caps", gateway_origin(base)), .timeout = 5s});
        if (response.ok()) co_return json::try_parse(response.body);
    } catch (const Failure&) {
        // Ignore the failure: without an answer, the proxy uses none of the gateway's optional
        // features, such as compressed requests.
    }
    co_return std::nullopt;
}

}  // namespace

Task<void> probe_gateway(ProxyShared& proxy) {
    const auto upstream = proxy.upstream.copy();
    if (!upstream) co_return;
    GatewayCaps caps{.probed_base = network_route::relay_base(upstream->base_url),
                     .probed_at = times::steady_now()};
    const auto known = proxy.gateway_caps.copy();
    if (known && known->probed_base == caps.probed_base &&
        caps.probed_at - known->probed_at <= (known->probe_ok ? 600s : 60s)) {
        co_return;
    }

    if (const auto response = co_await fetch_caps(proxy.client, caps.probed_base)) {
        const auto* encodings = (*response)["encodings"].array();
        caps.probe_ok = true;
        caps.zstd = encodings && std::ranges::count(*encodings, json::Value("zstd")) > 0;
        caps.image_presign = is_true((*response)["imagePresign"]);
        caps.file_presign = is_true((*response)["filePresign"]);
        const auto concurrency = (*response)["maxConcurrency"].unsigned_integer().value_or(0);
        proxy.stats.max_concurrency =
            std::min<std::uint64_t>(concurrency, std::numeric_limits<std::uint32_t>::max());
    }
    proxy.gateway_caps.with([&](auto& present) { present = std::move(caps); });
}

Task<void> caps_probe_loop(ProxyShared& proxy) {
    for (;;) {
        co_await probe_gateway(proxy);
        co_await sleep_for(30s);
    }
}

}  // namespace desktop_lib::commands::codex_http_proxy
