#include "commands/relays/provider_oauth/auth.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "deployment.h"

namespace desktop_lib::commands::provider_oauth::auth {

using json::Value;
using namespace std::chrono_literals;

namespace {

constexpr std::size_t most_bytes = 2'000'000;

const http::Client& client() {
    static const http::Client client = [] {
        auto options = network_proxy::builder();
        options.user_agent = "Korvel-OAuth/1.0";
        options.connect_timeout = 10s;
        options.timeout = 30s;
        return http::Client(std::move(options));
    }();
    return client;
}

// Returns the data about the user that a token contains. The signature isn't checked, because the
// token came directly from its issuer over an encrypted connection.
Value claims(std::string_view token) {
    const auto start = token.find('.');
    if (start == token.npos) return {};
    auto payload = token.substr(start + 1);
    payload = payload.substr(0, payload.find('.'));
    const auto text = crypto::from_base64url(payload);
    return text ? json::try_parse(*text).value_or(Value()) : Value();
}

const std::string* first_text(const Value& first, const Value& second) {
    return first.string() ? first.string() : second.string();
}

std::int64_t expiry(const Value& response, const Value& access_claims) {
    constexpr auto longest = std::int64_t{1} << 40;
    const auto lifetime = std::clamp<std::int64_t>(number(response, "expires_in", 0), 0, longest);
    const auto expires_at = lifetime > 0 ? now() + lifetime : number(access_claims, "exp", 0);
    if (expires_at <= now()) throw Failure("授权响应缺少有效期，请重新登录。");
    return expires_at;
}

[[noreturn]] void transport_error(const http::RequestError& error) {
    log_line("provider oauth transport error: timeout={}, connect={}", error.timed_out,
             error.connecting);
    fail(error);
}

}  // namespace

void fail(const http::RequestError& error) {
    constexpr auto text = "无法连接账号授权服务，请检查系统代理或 TUN 模式及网络环境后重试。";
    if (error.unreachable) throw Unreachable(text);
    throw Failure(text);
}

Task<std::unique_ptr<http::Stream>> send(http::Request request) {
    try {
        co_return co_await client().open(std::move(request));
    } catch (const http::RequestError& error) {
        transport_error(error);
    }
}

Task<Reply> read_json(http::Stream& response) {
    std::string body;
    try {
        body = co_await http::read_whole(response, most_bytes);
    } catch (const http::RequestError& error) {
        if (error.too_large) throw Failure("账号服务响应过大。");
        transport_error(error);
    }
    if (auto value = json::try_parse(body)) co_return Reply{response.status, std::move(*value)};
    log_line("provider oauth non-json response: HTTP {}", response.status);
    if (response.status >= 200 && response.status <= 299) {
        throw Failure("账号授权服务返回异常内容，请检查系统代理或 TUN 模式及网络环境后重试。");
    }
    co_return Reply{response.status, nullptr};
}

Task<Reply> request_json(http::Request request) {
    const auto response = co_await send(std::move(request));
    co_return co_await read_json(*response);
}

http::Request post_json(std::string url, const Value& body) {
    return {.method = "POST",
            .url = std::move(url),
            .headers = {{"content-type", "application/json"}, {"accept", "*/*"}},
            .body = http::body_of(json::write(body))};
}

http::Request post_form(std::string url, const FormFields& fields) {
    return {.method = "POST",
            .url = std::move(url),
            .headers = {{"content-type", "application/x-www-form-urlencoded"}, {"accept", "*/*"}},
            .body = http::body_of(form_encoded(fields))};
}

bool is_success(const Reply& reply) {
    const bool has_error = reply.value.object() && reply.value.object()->find("error");
    return reply.status >= 200 && reply.status <= 299 && !has_error;
}

void ensure_success(const Reply& reply) {
    if (is_success(reply)) return;
    log_line("provider oauth rejected: HTTP {}", reply.status);

    constexpr std::string_view final_codes[] = {"invalid_grant", "expired_token",
                                                "refresh_token_reused", "refresh_token_expired",
                                                "refresh_token_invalidated"};
    const auto& error = reply.value["error"];
    const auto* code = first_text(error, error["code"]);
    if (reply.status == 401 || (code && std::ranges::count(final_codes, *code) > 0)) {
        throw Failure(sign_in_again);
    }
    switch (reply.status) {
        case 429:
            throw Failure("账号服务请求过于频繁，请稍后重试。");
        case 407:
            throw Failure("无法通过当前系统代理连接账号授权服务，请检查代理认证设置后重试。");
        case 403:
            throw Failure("授权服务拒绝了当前请求，请检查网络环境及供应商的访问限制。");
        default:
            throw Failure("账号服务暂时无法完成授权，请稍后重试。");
    }
}

std::string text_field(const Value& value, std::string_view key) {
    const auto* text = value[key].string();
    if (!text || text->empty() || std::ranges::any_of(text::characters(*text), text::is_control)) {
        throw Failure("账号服务返回的数据不完整，请重新登录。");
    }
    return *text;
}

std::int64_t number(const Value& value, std::string_view key, std::int64_t otherwise) {
    const auto* text = value[key].string();
    if (!text) return value[key].integer().value_or(otherwise);
    return text::to_number<std::int64_t>(*text).value_or(otherwise);
}

void apply_tokens(Account& account, const Value& response) {
    if (account.provider != Provider::chatgpt) throw Failure(not_supported);
    auto updated = account;
    updated.access_token = text_field(response, "access_token");
    const auto* id_token = response["id_token"].string();
    const auto access = claims(updated.access_token);
    const auto identity = id_token ? claims(*id_token) : access;

    constexpr auto openai = "https://api.openai.com/auth";
    const auto* workspace =
        first_text(identity[openai]["chatgpt_account_id"], access[openai]["chatgpt_account_id"]);
    if (!workspace) throw Failure("授权响应缺少 ChatGPT 工作区信息。");
    const auto* user = first_text(identity["sub"], access["sub"]);
    if (!user) throw Failure("授权响应缺少账号信息。");
    updated.identity = *user + ":" + *workspace;
    if (!account.identity.empty() && account.identity != updated.identity) {
        throw Failure(another_account);
    }

    if (const auto* email = first_text(identity["email"], access["email"])) updated.label = *email;
    updated.expires_at = expiry(response, access);
    const auto* refresh_token = response["refresh_token"].string();
    if (refresh_token && !refresh_token->empty()) updated.refresh_token = *refresh_token;
    if (updated.refresh_token.empty()) throw Failure("授权响应缺少续期凭据，请重新登录。");
    updated.reauth = false;
    account = std::move(updated);
}

std::string token_address() {
    return std::string(deployment::account_service) + "/oauth/token";
}

std::string codex_backend() {
    return std::string(deployment::chatgpt) + "/backend-api/codex";
}

Task<void> refresh(Account& account) {
    if (account.provider != Provider::chatgpt) throw Failure(not_supported);
    // Don't use the address in the accounts file: anyone who can edit the file could get the
    // tokens.
    const auto reply = co_await request_json(post_form(
        deployment::outside(token_address()), {{"grant_type", "refresh_token"},
                                               {"refresh_token", account.refresh_token},
                                               {"client_id", deployment::codex_client_id}}));
    ensure_success(reply);
    // Take the new refresh token first: the old one is void, even if the rest of the response is
    // invalid.
    const auto* refresh_token = reply.value["refresh_token"].string();
    if (refresh_token && !refresh_token->empty()) account.refresh_token = *refresh_token;
    apply_tokens(account, reply.value);
}

}  // namespace desktop_lib::commands::provider_oauth::auth
