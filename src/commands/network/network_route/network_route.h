#pragma once

#include "bridge/commands.h"
#include "net/http_client.h"

// The network routes: several addresses at which Korvel's service can be reached. One of them is in
// use; if it fails, another takes over.
namespace desktop_lib::commands::network_route {

struct RouteEntry {
    std::string id;
    std::string name;
    std::string base_url;
    bool primary = false;

    static constexpr auto fields = std::tuple{
        json::required("id", &RouteEntry::id),
        json::required("name", &RouteEntry::name),
        json::required("baseUrl", &RouteEntry::base_url),
        json::defaulted("primary", &RouteEntry::primary),
    };
};

struct RouteCatalog {
    std::uint32_t schema_version = 0;
    std::string version;
    std::vector<RouteEntry> routes;

    static constexpr auto fields = std::tuple{
        json::required("schemaVersion", &RouteCatalog::schema_version),
        json::required("version", &RouteCatalog::version),
        json::required("routes", &RouteCatalog::routes),
    };
};

struct RoutePreferences {
    RouteCatalog catalog;
    std::vector<RouteEntry> custom;  // Added by the user.
    std::optional<std::string> manual_id;

    static constexpr auto fields = std::tuple{
        json::required("catalog", &RoutePreferences::catalog),
        json::required("custom", &RoutePreferences::custom),
        json::defaulted("manualId", &RoutePreferences::manual_id),
    };
};

// The network route that a request took. An origin is scheme, host and port:
// "https://relay.example".
struct RouteToken {
    std::string origin;
    std::uint64_t revision = 0;

    static constexpr auto fields = std::tuple{
        json::required("origin", &RouteToken::origin),
        json::required("revision", &RouteToken::revision),
    };
};

// The state of the network routes, as pages see it.
struct RouteState {
    std::optional<std::string> origin;
    std::vector<std::string> origins;
    std::uint64_t revision = 0;  // Grows with every change.
    std::optional<RoutePreferences> preferences;
    std::optional<RouteCatalog> catalog;
    std::optional<std::string> manual_id;

    static constexpr auto fields = std::tuple{
        json::optional("origin", &RouteState::origin),
        json::required("origins", &RouteState::origins),
        json::required("revision", &RouteState::revision),
        json::optional("preferences", &RouteState::preferences),
        json::optional("catalog", &RouteState::catalog),
        json::optional("manualId", &RouteState::manual_id),
    };
};

inline constexpr Event<RouteState> route_changed{"desktop-network-route-changed"};

// Loads the network routes that the last run has saved. Never throws.
void on_start(App& app);

// ---- The route in use. None of these functions throws.

std::optional<std::string> origin();
// Returns the address of Korvel's model service: the origin with "/v1", or `fallback` if there is
// no route.
std::string relay_base(const std::string& fallback);
std::optional<RouteToken> request_route();
// Returns the origin that the application has saved. Needed by the tool server that Codex starts,
// which never calls `on_start`.
std::optional<std::string> persisted_origin();

// Returns the headers that tell Korvel's service which program sends a request.
http::Headers client_headers();

// ---- Failover

// Reports how a model request on this route has ended. After three network failures in a row, looks
// for another route in the background.
void model_result(App& app, const std::optional<RouteToken>& route,
                  std::optional<std::string_view> failure_code);

// After a request has failed on the route `failed`, finds an address for another attempt. If
// another route is in use by now, returns its origin. Otherwise, measures all routes, switches to
// the best one and returns its origin. Returns nothing if no route answers, or if the page has just
// chosen the failed route again. Calls run one after the other.
Task<std::optional<std::string>> fallback(App& app, RouteToken failed);

// Returns why the request has failed, in one of the words that pages know: "timeout", "connect",
// "request" or "other".
std::string_view cause_of(const http::RequestError& error);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::network_route
