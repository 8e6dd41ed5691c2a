/*
 * Finds out where a model request goes and which key it needs. resolve_provider() either looks up
 * one of the user's own services or takes the gateway, whose temporary credential is reused from
 * the session or fetched and then stored in active(). The other functions build addresses, share
 * one HTTP client and read JSON answers of limited size.
 */
#include "commands/workbuddy/upstream.h"

#include "base/log.h"
#include "base/times.h"
#include "base/url.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "commands/network/network_route/network_route.h"
#include "commands/relays/services/store.h"
#include "deployment.h"

namespace desktop_lib::commands::workbuddy {

using namespace std::chrono_literals;

namespace {

// 4 MiB, or 4,194,304 bytes.
constexpr std::size_t most_bytes = 4 << 20;

// A credential has to be valid for more than another minute, so that it doesn't expire during a
// request. If it is now 1,000,000 ms, an expiry at 1,060,000 is too early, but 1,060,001 will do.
bool is_fresh(const GatewayCredential& credential) {
    constexpr std::uint64_t margin_ms = 60'000;
    return credential.expires_at > times::now_ms() + margin_ms;
}

const char* refusal_text(int status) {
    switch (status) {
        case 401:
            return "Korvel 登录已失效，请重新登录。";
        case 403:
            return "该账号暂时无法接入，请在 Korvel 中核对账户状态。";
        case 404:
            return "当前服务尚未支持 WorkBuddy 账号接入，请更新服务后重试。";
        default:
            return "暂时无法获取 Korvel 接入凭据，请稍后重试。";
    }
}

Task<GatewayCredential> fetch_credential(const Active& session, const std::string& origin) {
    if (!session.session) throw Failure("请在 Korvel 中重新登录后接入 WorkBuddy。");

    std::unique_ptr<http::Stream> response;
    try {
        response = co_await upstream_client().open(
            {.method = "POST",
             .url = origin + "/api/relay/workbuddy",
             .headers = {{"authorization", "Bearer " + *session.session}},
             .timeout = 20s});
    } catch (const http::RequestError& error) {
        throw Failure(error.not_begun ? "无法创建 Korvel 接入连接。"
                                      : "暂时无法连接 Korvel，请检查网络后重试。");
    }
    if (response->status < 200 || response->status > 299) {
        log_line("workbuddy credential rejected status={} {}", response->status, response->reason);
        throw Failure(refusal_text(response->status));
    }
    const auto body = co_await limited_json(*response);
    auto credential = or_fail("Korvel 接入响应无效，请稍后重试。",
                              [&] { return json::decode<GatewayCredential>(body); });
    // A credential that isn't fresh on arrival is refused, since gateway() would not reuse it and
    // would fetch again each time.
    if (!credential.token.starts_with(deployment::workbuddy_token_prefix) ||
        !is_fresh(credential)) {
        throw Failure("Korvel 接入凭据无效，请重新登录后重试。");
    }
    // The response doesn't contain the origin. gateway() compares it later, so that a credential
    // is used only at the address that issued it.
    credential.origin = origin;
    // The user may have signed out during the request. Comparing and storing happen in one guarded
    // step, so the credential can't end up in another session. Because `generation` is compared
    // too, the same user signing in again also counts as a change.
    active().with([&](Active& active) {
        if (!active.is_same_session(session)) {
            throw Failure("登录账号已变化，请重新选择接入模型。");
        }
        active.credential = credential;
    });
    co_return credential;
}

Task<Provider> gateway(const Active& session) {
    const auto origin = gateway_origin();
    const auto& known = session.credential;
    // `session` is a copy, so this sees the credential that was known when the copy was made.
    const auto credential = known && known->origin == origin && is_fresh(*known)
                                ? *known
                                : co_await fetch_credential(session, origin);
    co_return Provider{.name = "Korvel",
                       .key = std::string(korvel_provider),
                       .base_url = origin + "/v1",
                       .api_key = credential.token};
}

Provider relay(App& app, const std::string& owner, const std::string& id) {
    const auto service = custom_relay::find_service(app, owner, id);
    if (service.oauth) throw Failure("账号授权供应商暂未适配 WorkBuddy。");
    if (service.api_key.empty()) throw Failure("请先在 Pivra 中为供应商保存 API Key。");
    // Called only to check the address, so that a bad one is reported before the provider is used.
    upstream_url(service.base_url);
    return {.name = service.name.empty() ? service.base_url : service.name,
            .key = custom_relay::relay_key_of(service),
            .base_url = service.base_url,
            .api_key = service.api_key};
}

}  // namespace

Task<Provider> resolve_provider(App& app, Active session, std::string provider_id) {
    if (!session.owner) throw Failure("请先登录后再使用 WorkBuddy。");
    if (provider_id == korvel_provider) co_return co_await gateway(session);
    // The lookup blocks, so it runs outside the coroutine's thread. The lambda's references stay
    // valid because this coroutine waits for it.
    co_return co_await blocking([&] { return relay(app, *session.owner, provider_id); });
}

std::string upstream_url(const std::string& base_url) {
    auto url = Url::parse(base_url);
    // A query or fragment is refused because the path is extended below.
    if (!url || !url->is_http() || url->has_credentials() || url->query || url->fragment) {
        throw Failure("供应商 API 地址不正确。");
    }
    // Removes all slashes at the end. "/api//" becomes "/api"; for "/" nothing is found, npos + 1
    // is 0, and the whole path is erased, so "/v1" takes its place.
    url->path.erase(url->path.find_last_not_of('/') + 1);
    if (url->path.empty()) url->path = "/v1";
    url->path += "/chat/completions";
    return url->text();
}

std::string gateway_origin() {
    const auto origin = network_route::origin();
    if (!origin) throw Failure("Korvel 服务线路尚未就绪，请稍后重试。");
    return *origin;
}

http::Client& upstream_client() {
    // Built at the first call, and then shared by all callers.
    static http::Client client = [] {
        auto options = network_proxy::builder();
        options.connect_timeout = 10s;
        return http::Client(std::move(options));
    }();
    return client;
}

// Doesn't look at the status, so callers check it first. A body that is too large, cut off or not
// JSON ends in a Failure.
Task<json::Value> limited_json(http::Stream& response) {
    std::string text;
    try {
        text = co_await http::read_whole(response, most_bytes);
    } catch (const http::RequestError& error) {
        throw Failure(error.too_large ? "供应商响应超过大小限制。" : "供应商响应未能完整接收。");
    }
    auto value = json::try_parse(text);
    if (!value) throw Failure("供应商未返回有效的模型响应。");
    // `*value` isn't a plain local variable, so without the move the whole document would be
    // copied.
    co_return std::move(*value);
}

}  // namespace desktop_lib::commands::workbuddy
