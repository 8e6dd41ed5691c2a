#include "commands/relays/provider_oauth/bridge.h"

#include "base/crypto.h"
#include "commands/proxy/codex_http_proxy/upstreams.h"
#include "commands/relays/provider_oauth/accounts.h"
#include "commands/relays/provider_oauth/executor.h"
#include "commands/relays/provider_oauth/request.h"
#include "commands/relays/provider_oauth/response.h"

namespace desktop_lib::commands::provider_oauth {

namespace {

constexpr std::size_t most_bytes = 64 << 20;

constexpr auto unknown_path = "该账号连接暂不支持此功能。";

// A server through which programs on this computer can use a ChatGPT account like any service with
// an address and an API key. Each account has its own key for this server, here called token. The
// server runs from its first use until the process ends.
class Bridge {
 public:
    explicit Bridge(Manager& manager)
        : manager_(manager), server_({.thread_name = "account-bridge"}, [this](auto& exchange) {
              return handle(exchange);
          }) {}

    std::string address() const { return fmt::format("http://127.0.0.1:{}/v1", server_.port()); }

    // Returns the token with which programs can use the account through this server. The first call
    // for an account creates its token.
    std::string token_for(const OwnedBinding& binding) {
        return tokens_.with([&](Tokens& tokens) {
            std::erase_if(tokens, [&](const auto& entry) { return !exists(entry.second); });
            for (const auto& [token, known] : tokens) {
                if (known.owner == binding.owner &&
                    known.binding.account_id == binding.binding.account_id) {
                    return token;
                }
            }
            const auto token = std::string(codex_http_proxy::account_key_start) +
                               crypto::hex(crypto::random_bytes(32));
            tokens[token] = binding;
            return token;
        });
    }

 private:
    using Tokens = std::map<std::string, OwnedBinding>;

    bool exists(const OwnedBinding& binding) {
        try {
            manager_.account(binding);
            return true;
        } catch (const Failure&) {
            return false;
        }
    }

    std::optional<OwnedBinding> signed_in(const http::Headers& headers) {
        constexpr std::string_view start = "Bearer ";
        const auto value = headers.get("authorization");
        if (!value.starts_with(start)) return std::nullopt;
        return tokens_.with([&](const Tokens& tokens) -> std::optional<OwnedBinding> {
            for (const auto& [token, binding] : tokens) {
                if (crypto::same_secret(token, value.substr(start.size()))) return binding;
            }
            return std::nullopt;
        });
    }

    static Task<void> refuse(http::Exchange& exchange, int status, std::string message,
                             http::Headers headers = {}) {
        headers.set("content-type", "application/json");
        const auto body = error_body({"provider_oauth_error", std::move(message)});
        co_await exchange.respond(status, std::move(headers),
                                  json::write(body, json::Keys::sorted));
    }

    Task<void> handle(http::Exchange& exchange) {
        const auto path = exchange.path();
        const bool is_known = endpoint_of("GET", path) || endpoint_of("POST", path);
        if (!is_known) co_return co_await refuse(exchange, 404, unknown_path);
        // Codex first tries a WebSocket here. This answer makes it use HTTP.
        if (exchange.method() == "GET" && path == "/v1/responses") {
            co_return co_await refuse(exchange, 426, "当前连接使用 HTTP，请重新建立请求。");
        }
        const auto endpoint = endpoint_of(exchange.method(), path);
        if (!endpoint) co_return co_await exchange.respond(405);

        // Refuse requests from web pages, which can reach this computer through the user's browser.
        if (exchange.headers().find("origin")) {
            co_return co_await refuse(exchange, 403, "账号连接仅供本机工具使用。");
        }
        const auto binding = signed_in(exchange.headers());
        if (!binding) {
            co_return co_await refuse(exchange, 401, "本机账号连接已失效，请重新选择供应商。");
        }

        std::string failed;
        try {
            co_return co_await serve(*endpoint, *binding, exchange);
        } catch (const Failure& failure) {
            failed = failure.message();
        }
        if (failed == sign_in_again) co_return co_await refuse(exchange, 401, failed);
        // ChatGPT may have carried out the request in spite of the error. The value "unknown" keeps
        // Korvel's proxy from sending the request to another service as well.
        co_await refuse(exchange, 502, failed, {{"x-korvel-provider-outcome", "unknown"}});
    }

    Task<void> serve(Endpoint endpoint, OwnedBinding binding, http::Exchange& exchange) {
        const auto body = co_await exchange.read_body(most_bytes);
        if (!body.data) throw Failure("请求过大或未完整传输。");
        auto request = co_await blocking([&] {
            return prepare_request(endpoint, exchange.query(), exchange.headers(), body.data);
        });
        co_await execute(manager_, std::move(binding), std::move(request), exchange);
    }

    Manager& manager_;
    Guarded<Tokens> tokens_;
    http::Server server_;
};

Bridge& bridge(Manager& manager) {
    static std::mutex first_use;
    static Bridge* instance = nullptr;
    const std::scoped_lock lock(first_use);
    try {
        if (!instance) instance = new Bridge(manager);
    } catch (const Failure&) {
        throw Failure("无法启动账号连接服务，请稍后重试。");
    }
    return *instance;
}

}  // namespace

Task<custom_relay::CustomRelayService> resolve_service(App& app, std::string owner,
                                                       custom_relay::CustomRelayService service) {
    if (!service.oauth) co_return service;
    co_await blocking([&] {
        auto& accounts = manager(app);
        const OwnedBinding binding{owner, *service.oauth};
        accounts.account(binding);
        auto& server = bridge(accounts);
        service.base_url = server.address();
        service.api_key = server.token_for(binding);
    });
    co_return service;
}

}  // namespace desktop_lib::commands::provider_oauth
