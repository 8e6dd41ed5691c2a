#pragma once

#include "bridge/commands.h"
#include "net/http_client.h"

// The routes to the relay service: several addresses that lead to the same place. One of them is in
// use; when it fails, another takes over.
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
    std::vector<RouteEntry> custom;  // The user's own.
    std::optional<std::string> manual_id;

    static constexpr auto fields = std::tuple{
        json::required("catalog", &RoutePreferences::catalog),
        json::required("custom", &RoutePreferences::custom),
        json::defaulted("manualId", &RoutePreferences::manual_id),
    };
};

// The route that a request took. An origin is scheme, host and port: "https://relay.example".
struct RouteToken {
    std::string origin;
    std::uint64_t revision = 0;

    static constexpr auto fields = std::tuple{
        json::required("origin", &RouteToken::origin),
        json::required("revision", &RouteToken::revision),
    };
};

// What pages see of the routes.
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

// Takes over the saved state at the start. Never fails.
void on_start(App& app);

// ---- The route in use. None of these fails.

std::optional<std::string> origin();
// Where the model service lies: the origin with "/v1", or `fallback` while there is no route.
std::string relay_base(const std::string& fallback);
std::optional<RouteToken> request_route();
// The saved origin, for processes that never called `on_start`.
std::optional<std::string> persisted_origin();

// What tells the service which program asks.
http::Headers client_headers();

// ---- Failover

// How a model request on this route went. Three failures of the network in a row look for another
// route in the background.
void model_result(App& app, const std::optional<RouteToken>& route,
                  std::optional<std::string_view> failure_code);

// Measures all routes and goes over to the best. Gives the origin to try again with: nothing when
// there is none, or when the route had been changed before to the same. One runs at a time.
Task<std::optional<std::string>> fallback(App& app, RouteToken failed);

// The word for pages: "timeout", "connect", "request" or "other".
std::string_view cause_of(const http::RequestError& error);

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::network_route
