#include "commands/proxy/codex_http_proxy/gate.h"

#include "base/crypto.h"
#include "base/text.h"
#include "commands/proxy/codex_http_proxy/paths.h"
#include "commands/proxy/codex_http_proxy/refusal.h"
#include "commands/proxy/codex_http_proxy/shared.h"

namespace desktop_lib::commands::codex_http_proxy {

namespace {

constexpr std::size_t most_received = 256 << 20;

bool has_token(const http::Headers& headers, std::string_view local_token) {
    const auto value = visible_header(headers, "authorization");
    constexpr std::string_view scheme = "Bearer ";
    return value && value->starts_with(scheme) &&
           crypto::same_secret(text::trim(value->substr(scheme.size())), local_token);
}

std::optional<Refusal> refusal_by_head(const ProxyShared& proxy, const http::Exchange& exchange) {
    if (!has_token(exchange.headers(), proxy.local_token)) {
        return Refusal{401, "invalid_local_token",
                       "本地代理令牌校验失败，请在桌面端重新启用代理模式"};
    }
    // With this request, Codex tries to open a WebSocket. After the refusal, it uses HTTP.
    if (exchange.method() == "GET" && is_responses_path(exchange.path())) {
        return Refusal{426, "http_transport_required", "当前连接使用 HTTP，请重新建立请求。"};
    }
    if (path_ends_with(exchange.path(), {"/messages", "/chat/completions"})) {
        return Refusal{404, "unsupported_client", "当前桌面端仅支持 ChatGPT 与 Codex CLI。"};
    }
    return std::nullopt;
}

}  // namespace

Task<std::optional<IncomingRequest>> admit(ProxyShared& proxy, http::Exchange& exchange) {
    auto request = describe(proxy, exchange);
    if (auto refusal = refusal_by_head(proxy, exchange)) {
        co_await refuse(exchange, std::move(*refusal));
        co_return std::nullopt;
    }

    const auto body = co_await exchange.read_body(most_received);
    if (body.end == http::ReceivedBody::End::too_large) {
        emit_end(proxy.sink, request.known, 413,
                 fmt::format("read_limit_exceeded: more than {} bytes", most_received),
                 ProxyFailure::read_limit);
        co_await refuse(exchange, too_large(ProxyFailure::read_limit));
        co_return std::nullopt;
    }
    if (body.end == http::ReceivedBody::End::client_gone) {
        emit_end(proxy.sink, request.known, 400, "request_body_read_failed: the client broke off",
                 ProxyFailure::client_aborted);
        co_await refuse(exchange, {400, "request_body_read_failed", "请求体读取中断，请重试。",
                                   ProxyFailure::client_aborted});
        co_return std::nullopt;
    }
    std::optional<Refusal> refusal;
    try {
        co_await take_body(request, body.data);
    } catch (const Failure& failure) {
        refusal = Refusal{400, "invalid_multipart", failure.what()};
    }
    if (refusal) {
        co_await refuse(exchange, std::move(*refusal));
        co_return std::nullopt;
    }
    co_return request;
}

}  // namespace desktop_lib::commands::codex_http_proxy
