/*
 * Sends requests to the hub with the user's key and turns failures into messages for the user. The
 * key comes from use_key() or, if that wasn't called, from the environment, and in the second case
 * the configured relay address is checked too. A request goes to the active or saved network route
 * if there is one. Otherwise a shared Relays object calls back with the relay to use, primary or
 * backup, and with switches to report.
 */
#include "commands/hub/mcp/client.h"

#include "base/guarded.h"
#include "base/program.h"
#include "base/text.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "commands/network/network_route/network_route.h"
#include "deployment.h"

namespace desktop_lib::hub_mcp {

using namespace std::chrono_literals;

namespace {

// Counts the whole key, including its fixed start.
constexpr std::size_t shortest_key = 20;
// The size limit for the hub's responses, which are normally much smaller.
constexpr std::size_t most_bytes = 16 << 20;

// One key for the whole process. While it's empty, the functions below turn to the environment
// variables.
Guarded<std::optional<std::string>>& user_key() {
    static Guarded<std::optional<std::string>> key;
    return key;
}

std::string relay_at(std::string_view origin) {
    return fmt::format("{}/remote-ws", origin);
}

std::string_view origin_of(Relays::Relay relay) {
    return relay == Relays::Relay::primary ? deployment::hub : deployment::backup_hub;
}

// ---- The hub's address and key

void check_configured_relay() {
    // A key from use_key() makes the variable unnecessary. Otherwise the variable must equal the
    // primary relay's address exactly. It's only compared: no request takes its address from it.
    if (user_key().copy()) return;
    const auto relay = environment_variable("KORVEL_HUB_RELAY_URL");
    if (!relay) throw Failure("团队查询服务尚未配置，请在 Korvel 中重新选择团队。");
    if (*relay != primary_relay()) {
        throw Failure("团队查询服务地址无效，请在 Korvel 中重新启用团队空间。");
    }
}

// The key from use_key() takes precedence over the environment. Either one must pass is_hub_key(),
// so a key that is unset or too short fails before anything is sent.
std::string api_key() {
    auto key = user_key().copy();
    if (!key) key = environment_variable("KORVEL_HUB_API_KEY");
    if (!key || !is_hub_key(*key)) {
        throw Failure("团队查询身份已失效，请在 Korvel 中刷新连接后重试。");
    }
    return *key;
}

// The saved route counts only if none is active. An empty result leads to the hub's own addresses.
std::optional<std::string> route_origin() {
    using namespace commands::network_route;
    auto active = origin();
    return active ? active : persisted_origin();
}

// ---- Sending

http::Response send(const http::Client& client, const std::string& key, const Request& request,
                    std::string_view base) {
    http::Request sent{.method = request.method == Method::get   ? "GET"
                                 : request.method == Method::put ? "PUT"
                                                                 : "POST",
                       .url = deployment::outside(fmt::format("{}/{}", base, request.path)),
                       .headers = {{"authorization", "Bearer " + key}}};
    // GET and PUT requests go out without a body.
    if (request.method == Method::post) {
        sent.headers.add("content-type", "application/json");
        sent.body = http::body_of(json::write(request.body));
    }
    try {
        return client.fetch_now(std::move(sent), most_bytes);
    } catch (const http::RequestError& error) {
        // The request couldn't be sent at all, for example because the proxy settings are invalid.
        // Don't try other addresses, where it would fail, too.
        if (error.not_begun) throw Failure("团队查询服务初始化失败，请稍后重试。");
        // Other errors pass unchanged, because their meaning depends on the caller: with a route
        // they become a message for the user, and without one they reach Relays.
        throw;
    }
}

// Reports to Korvel's vendor that requests to the hub now go through another server. The caller
// doesn't wait for this, and failures are ignored.
Task<void> report(http::Client client, std::string origin, std::string event) {
    // The parameters are taken by value, because this detached task may still run after
    // authorized_request() has returned.
    const json::Object record{{"code", event},
                              {"kind", "network"},
                              {"message", "团队查询接入点已切换"},
                              {"path", "hub-mcp"},
                              {"platform", deployment::client_platform}};
    try {
        co_await client.fetch(
            {.method = "POST",
             .url = deployment::outside(fmt::format("{}/api/log/client", origin)),
             .headers = {{"content-type", "application/json"}, {"x-korvel-client", "desktop"}},
             .body = http::body_of(json::write(record))});
    } catch (const http::RequestError&) {
    }
}

}  // namespace

// Looks only at the start and the length. Whether the key is valid shows only in the hub's
// response.
bool is_hub_key(std::string_view key) {
    return key.starts_with(deployment::hub_key_start) && key.size() >= shortest_key;
}

std::string primary_relay() {
    return relay_at(deployment::hub);
}

void use_key(const std::string& key) {
    // Replaces an earlier key. Requests already under way keep the copy that they took.
    user_key().with([&](auto& known) { known = key; });
}

http::Response authorized_request(const Request& request) {
    check_configured_relay();
    const auto route = route_origin();
    const auto key = api_key();
    auto options = commands::network_proxy::builder();
    options.timeout = 20s;
    const http::Client client(std::move(options));

    // A route replaces the hub's addresses altogether: if it fails, the request fails without
    // trying the backup.
    if (route) {
        try {
            return send(client, key, request, relay_at(*route));
        } catch (const http::RequestError&) {
            throw Failure("团队查询服务暂时无法访问，请稍后重试。");
        }
    }
    // One object serves all calls without a route, so what it keeps lasts from one request to the
    // next. The callbacks refer to this call's local variables, so they must not be used after
    // send() returns.
    static Relays relays;
    return relays.send(request,
                       {.send =
                            [&](const Request& request, Relays::Relay relay) {
                                return send(client, key, request, relay_at(origin_of(relay)));
                            },
                        .report =
                            [&](Relays::Relay now, const std::string& event) {
                                // The report goes to the relay now in use, since the other may be
                                // out of reach.
                                Runtime::shared()
                                    .start(report(client, std::string(origin_of(now)), event))
                                    .detach();
                            }});
}

std::string refusal_of(const http::Response& response, std::string_view otherwise) {
    // A body that isn't JSON is treated like JSON without a message. A message of nothing but
    // spaces also gives `otherwise`.
    const auto body = json::try_parse(response.body).value_or(json::Value());
    const auto* message = body["error"]["message"].string();
    return message && !text::trim(*message).empty() ? *message : std::string(otherwise);
}

}  // namespace desktop_lib::hub_mcp
