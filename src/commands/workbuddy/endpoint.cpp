#include "commands/workbuddy/endpoint.h"

#include "base/crypto.h"
#include "base/log.h"
#include "commands/workbuddy/upstream.h"
#include "deployment.h"

namespace desktop_lib::commands::workbuddy {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t most_bytes = 64 << 20;

// An error that WorkBuddy gets in place of a model's response.
struct Rejection : Failure {
    Rejection(int status, std::string code, const std::string& message, http::Headers headers = {})
        : Failure(message), status(status), code(std::move(code)), headers(std::move(headers)) {}

    int status;
    std::string code;
    http::Headers headers;
};

bool has_token(const http::Headers& headers, const std::string& token) {
    return crypto::same_secret(headers.get("authorization"), "Bearer " + token);
}

// ---- Checking a request

Settings read_settings(const App& app) {
    try {
        return settings_at(settings_path(app));
    } catch (const Failure&) {
        throw Rejection(503, "config_unavailable", "无法读取本机接入设置。");
    }
}

std::optional<Ledger> ledger_or_none(const Path& folder) {
    try {
        return ledger_at(folder);
    } catch (const Failure&) {
        return {};
    }
}

Ledger ledger_for(const App& app, const std::string& owner, const http::Headers& headers) {
    const auto settings = read_settings(app);
    const auto* account = settings.account_of(owner);
    if (!account) throw Rejection(401, "not_configured", "请先在 Korvel 中配置 WorkBuddy 接入。");
    if (!has_token(headers, account->token)) {
        throw Rejection(401, "invalid_token",
                        "本机接入凭据无效，请在 Korvel 中更新 WorkBuddy 配置。");
    }
    auto ledger = ledger_or_none(account->directory);
    if (!ledger) {
        throw Rejection(503, "config_unavailable", "本机接入记录不可用，请重新应用配置。");
    }
    if (!same_owner(*ledger, settings.installation_id, owner)) {
        throw Rejection(403, "owner_changed", "此目录的接入管理方已发生变化。");
    }
    return std::move(*ledger);
}

struct Wanted {
    ModelBinding binding;
    http::Body body;  // The request, with the provider's name for the model.
};

Wanted read_request(const Ledger& ledger, const std::string& body) {
    auto request = json::try_parse(body);
    auto* object = request ? request->object() : nullptr;
    if (!object) throw Rejection(400, "invalid_body", "请求内容格式不正确。");

    const auto* binding = find_binding(ledger, (*request)["model"].text());
    if (!binding) {
        throw Rejection(404, "unknown_model", "该模型已移除，请在 WorkBuddy 中重新选择模型。");
    }
    while (object->erase("model")) {
        // Erase every "model", because the request may contain more than one.
    }
    object->set("model", binding->model);
    return {*binding, http::body_of(json::write(*request, json::Keys::sorted))};
}

// ---- Forwarding a request

http::Headers passed_back(const http::Headers& answered) {
    http::Headers headers;
    for (const auto* name :
         {"x-request-id", "x-korvel-gate", "x-korvel-model-substitution", "retry-after"}) {
        if (const auto* value = answered.find(name)) headers.add(name, *value);
    }
    return headers;
}

const char* refusal_text(int status) {
    switch (status) {
        case 401:
        case 403:
            return "供应商凭据无效或权限不足，请在 Pivra 中检查配置。";
        case 404:
            return "供应商不支持此模型或 Chat Completions 接口，请核对配置。";
        case 429:
            return "供应商当前额度不足或请求过于频繁，请稍后重试。";
        default:
            return "供应商未能完成此请求，请核对模型能力或稍后重试。";
    }
}

// Returns the error that WorkBuddy gets when a model service has refused a request. Passes on the
// service's message only if it comes from Korvel's own service (`is_gateway`).
Task<Rejection> refusal_of(http::Stream& response, bool is_gateway) {
    if (!is_gateway) {
        co_return Rejection(response.status, "upstream_rejected", refusal_text(response.status));
    }
    json::Value body;
    try {
        body = co_await limited_json(response);
    } catch (const Failure&) {
        // Without a valid body, use our own message.
    }
    const auto* code = body["error"]["code"].string();
    const auto* message = body["error"]["message"].string();
    co_return Rejection(response.status, code ? *code : "gateway_rejected",
                        message ? *message : "Korvel 暂时无法完成此请求，请稍后重试。",
                        passed_back(response.headers));
}

Task<void> pass_response(http::Exchange& exchange, http::Stream& response) {
    http::Headers headers{{"cache-control", "no-store"}};
    if (const auto* type = response.headers.find("content-type"))
        headers.add("content-type", *type);
    for (const auto& [name, value] : passed_back(response.headers)) headers.add(name, value);
    co_await exchange.begin_response(response.status, std::move(headers));
    try {
        while (const auto piece = co_await response.read()) co_await exchange.write(*piece);
    } catch (const http::RequestError&) {
        // Cut the connection, because WorkBuddy would take an incomplete response for a complete
        // one.
        co_return exchange.cut();
    }
    co_await exchange.finish();
}

http::Request request_to(const Provider& provider, const Wanted& wanted) {
    http::Request request{
        .method = "POST",
        .headers = {{"authorization", "Bearer " + provider.api_key},
                    {"content-type", "application/json"}},
        .body = wanted.body,
        .timeout = 600s,
    };
    if (wanted.binding.provider_id == korvel_provider) {
        request.headers.add("x-korvel-client", "workbuddy");
        request.headers.add("x-korvel-client-version", deployment::version);
    }
    try {
        request.url = upstream_url(provider.base_url);
    } catch (const Failure&) {
        throw Rejection(502, "invalid_endpoint", "供应商地址不可用，请在 Pivra 中检查配置。");
    }
    return request;
}

Task<std::unique_ptr<http::Stream>> send(http::Request request, std::string provider_id) {
    try {
        co_return co_await upstream_client().open(std::move(request));
    } catch (const http::RequestError& error) {
        log_line("workbuddy forwarding failed provider={}", provider_id);
        if (error.not_begun) {
            throw Rejection(502, "network_unavailable",
                            "无法创建网络连接，请检查 Korvel 的网络设置。");
        }
        throw Rejection(502, "upstream_unavailable",
                        "供应商连接未能完成，请检查网络或供应商状态；本次请求未自动重试。");
    }
}

Task<Provider> provider_for(App& app, const Active& session, const std::string& id) {
    try {
        co_return co_await resolve_provider(app, session, id);
    } catch (const Failure& failure) {
        throw Rejection(id == korvel_provider ? 503 : 404, "provider_unavailable",
                        failure.message());
    }
}

Task<void> complete_chat(App& app, http::Exchange& exchange) {
    // Refuse web pages, which can reach this port through the user's browser.
    if (exchange.headers().find("origin")) {
        throw Rejection(403, "browser_not_allowed", "请通过 WorkBuddy 使用此接入。");
    }
    const auto session = active().copy();
    if (!session.owner) {
        throw Rejection(401, "session_required", "请在 Korvel 中登录后使用 WorkBuddy 接入。");
    }
    const auto ledger =
        co_await blocking([&] { return ledger_for(app, *session.owner, exchange.headers()); });
    const auto body = co_await exchange.read_body(most_bytes);
    if (!body.data) throw Rejection(413, "body_unavailable", "请求内容无法读取或超过大小限制。");
    const auto wanted = co_await blocking([&] { return read_request(ledger, *body.data); });

    const auto& id = wanted.binding.provider_id;
    auto request = request_to(co_await provider_for(app, session, id), wanted);
    // While `provider_for` was waiting, another user may have signed in to Korvel. Then don't send
    // the request with the previous user's credentials.
    if (!active().copy().is_same_session(session)) {
        throw Rejection(401, "session_changed", "登录账号已变化，请重新选择接入模型。");
    }
    const auto response = co_await send(std::move(request), id);
    if (response->status >= 200 && response->status <= 299) {
        co_return co_await pass_response(exchange, *response);
    }
    log_line("workbuddy upstream rejected provider={} status={} {}", id, response->status,
             response->reason);
    throw co_await refusal_of(*response, id == korvel_provider);
}

Task<void> respond_to_chat(App& app, http::Exchange& exchange) {
    std::optional<Rejection> rejection;
    try {
        co_return co_await complete_chat(app, exchange);
    } catch (const Rejection& thrown) {
        rejection = thrown;
    }
    auto headers = rejection->headers;
    headers.set("content-type", "application/json");
    const json::Object error{{"code", rejection->code}, {"message", rejection->message()}};
    co_await exchange.respond(rejection->status, std::move(headers),
                              json::write(json::Object{{"error", error}}));
}

}  // namespace

http::Handler endpoint(App& app) {
    http::Router router;
    router.add(
        "POST", "/workbuddy/v1/chat/completions",
        [&app](http::Exchange& exchange, const auto&) { return respond_to_chat(app, exchange); });
    return router;
}

}  // namespace desktop_lib::commands::workbuddy
