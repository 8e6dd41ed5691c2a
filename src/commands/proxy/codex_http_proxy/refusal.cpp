#include "commands/proxy/codex_http_proxy/refusal.h"

namespace desktop_lib::commands::codex_http_proxy {

Task<void> refuse(http::Exchange& exchange, Refusal refusal) {
    http::Headers headers{{"content-type", "application/json"}};
    if (refusal.failure) {
        headers.add("x-korvel-proxy-failure", json::encode(*refusal.failure).text());
    }
    const json::Object error{{"message", refusal.message}, {"type", refusal.type}};
    co_await exchange.respond(refusal.status, std::move(headers),
                              json::write(json::Object{{"error", error}}));
}

Refusal too_large(ProxyFailure failure) {
    return {413, "payload_too_large", "当前会话累积的内容已超出单次请求上限。请开始新会话后重试。",
            failure};
}

}  // namespace desktop_lib::commands::codex_http_proxy
