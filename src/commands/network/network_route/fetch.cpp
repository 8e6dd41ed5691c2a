#include "commands/network/network_route/fetch.h"

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/times.h"
#include "base/url.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "commands/network/network_route/rules.h"
#include "commands/network/network_route/state.h"
#include "commands/network/state_path.h"
#include "deployment.h"

namespace desktop_lib::commands::network_route {

using namespace std::chrono_literals;

http::Headers client_headers() {
    return {{"x-korvel-client", "desktop"},
            {"x-korvel-client-version", deployment::version},
            {"x-korvel-client-channel", "web"},
            {"x-korvel-client-platform", deployment::client_platform}};
}

std::string_view cause_of(const http::RequestError& error) {
    if (error.timed_out) return "timeout";
    if (error.connecting) return "connect";
    return error.not_begun || error.too_large ? "other" : "request";
}

namespace {

const http::Client& client() {
    static const http::Client client(network_proxy::builder());
    return client;
}

// ---- The page's requests

struct FetchedResponse {
    int status = 0;
    std::map<std::string, std::string> headers;
    std::string body;

    static constexpr auto fields = std::tuple{
        json::required("status", &FetchedResponse::status),
        json::required("headers", &FetchedResponse::headers),
        json::required("body", &FetchedResponse::body),
    };
};

struct FetchFailure {
    std::string cause;
    std::optional<RouteToken> route;

    static constexpr auto fields = std::tuple{
        json::required("cause", &FetchFailure::cause),
        json::optional("route", &FetchFailure::route),
    };
};

[[noreturn]] void fail(std::string_view cause, const std::optional<RouteToken>& route) {
    throw Failure(json::to_text(FetchFailure{std::string(cause), route}));
}

Url with_origin(const Url& url, const std::string& origin) {
    auto moved = *Url::parse(origin);
    moved.path = url.path;
    moved.query = url.query;
    return moved;
}

// Follows redirects only to the same server, because no other server may get the user's access
// token.
std::optional<std::string> stay(const Url& from, const Url& to) {
    return to.is_http() && to.origin() == from.origin() ? std::optional(to.text()) : std::nullopt;
}

FetchedResponse for_page(const http::Response& response) {
    FetchedResponse result{.status = response.status, .body = text::to_valid_utf8(response.body)};
    for (const auto& [name, value] : response.headers) {
        auto& all = result.headers[text::lower_ascii(name)];
        all += (all.empty() ? "" : ", ") + text::to_valid_utf8(value);
    }
    return result;
}

Task<FetchedResponse> fetch_on_route(std::string url, std::string method,
                                     std::map<std::string, std::string> headers,
                                     std::optional<std::string> body, std::uint64_t timeout_ms,
                                     bool use_active_route) {
    const auto route = use_active_route ? request_route() : std::nullopt;
    auto target = Url::parse(url);
    if (target && route) target = with_origin(*target, route->origin);
    // Refuse unencrypted addresses, where others in the network could read the user's access token.
    if (!target || !deployment::is_private(*target)) fail("other", route);

    http::Request request{
        .method = method,
        .url = target->text(),
        .timeout = std::chrono::milliseconds(std::min<std::uint64_t>(timeout_ms, 86'400'000)),
        .follow = stay,
        .most_redirects = 10};
    for (const auto& [name, value] : headers) request.headers.add(name, value);
    if (body) request.body = http::body_of(std::move(*body));
    try {
        co_return for_page(co_await client().fetch(std::move(request)));
    } catch (const http::RequestError& error) {
        fail(cause_of(error), route);
    }
}

Task<std::optional<RouteState>> fail_over(App& app, RouteToken failed) {
    const auto origin = co_await fallback(app, std::move(failed));
    co_return origin ? std::optional(shared_state().copy().for_pages()) : std::nullopt;
}

// ---- The catalog of routes

enum class Source { published, site };

Source source_of(const std::string& name) {
    if (name == "oss") return Source::published;
    if (name == "site") return Source::site;
    throw Failure("线路清单来源无效");
}

void print_cause(const Failure& failure) {
    log_line("[network-route] no catalog: {}", failure.message());
}

Task<std::string> read_catalog(Source source) {
    constexpr std::size_t most = 1 << 20;
    if (deployment::development()) {
        // In development mode, developers and tests write the routes into this file.
        const auto path = state_path().replace_filename("relay-routes.dev.json");
        co_return co_await blocking([&] { return files::read(path, most); });
    }
    std::string address = deployment::route_catalog;
    if (source == Source::site) {
        const auto state = shared_state().copy();
        const auto primary = primary_origin(state.preferences.value_or(RoutePreferences()));
        address = state.origin.value_or(primary) + "/api/relay/routes";
    }
    const auto response = co_await client().fetch(
        {.url = address, .headers = {{"cache-control", "no-cache"}}, .timeout = 15s}, most);
    if (!response.ok()) throw Failure(fmt::format("HTTP {}", response.status));
    co_return response.body;
}

Task<RouteCatalog> fetch_catalog(std::string source_name) {
    constexpr auto too_large_text = "线路清单过大";
    const auto source = source_of(source_name);
    if (deployment::development() && source == Source::site) {
        throw Failure("开发环境使用独立开发清单，不读取生产站点清单");
    }
    try {
        auto catalog = json::read<RouteCatalog>(co_await read_catalog(source));
        check_catalog(catalog);
        co_return catalog;
    } catch (const http::RequestError& error) {
        if (error.too_large) throw Failure(too_large_text);
        print_cause(error);
    } catch (const SystemFailure& failure) {
        if (failure.reason == std::errc::file_too_large) throw Failure(too_large_text);
        print_cause(failure);
    } catch (const Failure& failure) {
        print_cause(failure);
    }
    throw Failure("暂时无法读取线路清单");
}

}  // namespace

void add_fetch_commands(Commands& commands) {
    commands.in_background("desktop_route_fetch", fetch_on_route, "url", "method", "headers",
                           "body", "timeoutMs", "useActiveRoute");
    commands.in_background("failover_network_route", fail_over, "failed");
    commands.in_background("fetch_relay_route_catalog", fetch_catalog, "source");
}

}  // namespace desktop_lib::commands::network_route
