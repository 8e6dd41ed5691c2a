#include "commands/codex_http_proxy/gate.h"

#include "base/crypto.h"
#include "base/text.h"
#include "commands/codex_http_proxy/shared.h"

namespace desktop_lib::commands::codex_http_proxy {

namespace {

constexpr std::size_t most_received = 256 << 20;
constexpr std::size_t longest_model_name = 96;

bool ends_with(std::string_view path, std::initializer_list<std::string_view> endings) {
    path = without_trailing_slashes(path);
    return std::ranges::any_of(endings, [&](auto ending) { return path.ends_with(ending); });
}

}  // namespace

bool is_responses_path(std::string_view path) {
    return ends_with(path, {"/responses"});
}

bool is_tool_path(std::string_view path) {
    return ends_with(path, {"/images/generations", "/images/edits", "/alpha/search"});
}

bool is_codex_model_path(std::string_view path) {
    return ends_with(path, {"/responses", "/responses/compact"}) || is_tool_path(path);
}

// ---- Refusals

Task<void> refuse(http::Exchange& exchange, Refusal refusal) {
    http::Headers headers{{"content-type", "application/json"}};
    if (refusal.failure) headers.add("x-korvel-proxy-failure", std::string(*refusal.failure));
    const json::Object error{{"message", refusal.message}, {"type", refusal.type}};
    co_await exchange.answer(refusal.status, std::move(headers),
                             json::write(json::Object{{"error", error}}));
}

Refusal too_large(std::string_view failure) {
    return {413, "payload_too_large", "当前会话累积的内容已超出单次请求上限。请开始新会话后重试。",
            failure};
}

// ---- What a request says

std::optional<std::string_view> visible_header(const http::Headers& headers,
                                               std::string_view name) {
    const auto* value = headers.find(name);
    const auto is_visible = [](unsigned char c) { return c == '\t' || (c >= ' ' && c < 0x7f); };
    if (!value || !std::ranges::all_of(*value, is_visible)) return std::nullopt;
    return *value;
}

std::optional<std::string> stat_model_name(const std::optional<std::string>& model) {
    const auto name = text::trim(model ? std::string_view(*model) : "");
    if (name.empty()) return std::nullopt;
    return std::string(text::first_characters(name, longest_model_name));
}

namespace {

std::optional<std::string> reasoning_effort(const Content& content, std::string_view path) {
    if (!ends_with(path, {"/responses", "/responses/compact"})) return std::nullopt;
    auto effort = content.string({"reasoning", "effort"});
    if (!effort || text::trim(*effort).empty()) return std::nullopt;
    return effort;
}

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
    // Codex asks for a WebSocket here.
    if (exchange.method() == "GET" && is_responses_path(exchange.path())) {
        return Refusal{426, "http_transport_required", "当前连接使用 HTTP，请重新建立请求。"};
    }
    if (ends_with(exchange.path(), {"/messages", "/chat/completions"})) {
        return Refusal{404, "unsupported_client", "当前桌面端仅支持 ChatGPT 与 Codex CLI。"};
    }
    return std::nullopt;
}

void read_form(IncomingRequest& request) {
    request.form = multipart::parse(request.exchange.headers(), request.content.bytes);
    const auto* model = request.form->find("model");
    if (model && text::is_valid_utf8(model->data)) request.model = model->data;
}

void read_json(IncomingRequest& request) {
    request.content.json = json::Outline::of(*request.content.bytes);
    request.model = request.content.string({"model"});
    request.known.reasoning_effort = reasoning_effort(request.content, request.path);
}

}  // namespace

IncomingRequest describe(ProxyShared& proxy, http::Exchange& exchange) {
    IncomingRequest request{.exchange = exchange,
                            .path = exchange.path(),
                            .query = exchange.query(),
                            .turn = turn_metadata(exchange.headers())};
    request.known = {.id = ++proxy.stats.next_request_id,
                     .method = exchange.method(),
                     .path = text::to_valid_utf8(exchange.path()),
                     .thread_hash = thread_hash(request.turn),
                     .request_kind = request.turn.request_kind};
    return request;
}

Task<void> take_body(IncomingRequest& request, http::Body body) {
    request.known.bytes_in = body->size();
    request.content.bytes = std::move(body);
    const bool is_form =
        is_codex_model_path(request.path) && multipart::is_multipart(request.exchange.headers());
    co_await work_on(request.known.bytes_in,
                     [&] { is_form ? read_form(request) : read_json(request); });
}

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
                 "read_limit");
        co_await refuse(exchange, too_large("read_limit"));
        co_return std::nullopt;
    }
    if (body.end == http::ReceivedBody::End::client_gone) {
        emit_end(proxy.sink, request.known, 400, "request_body_read_failed: the client broke off",
                 "client_aborted");
        co_await refuse(exchange, {400, "request_body_read_failed", "请求体读取中断，请重试。",
                                   "client_aborted"});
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
