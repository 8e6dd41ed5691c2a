/*
 * Decides which routes and origins may be used. `check_preferences` checks the catalog through
 * `check_catalog` and then the user's routes, and both pass each entry to `check_route`, which is
 * stricter with the catalog's entries. The checks throw at the first violation, whereas
 * `is_usable_origin` judges a lone origin and returns a bool. `routes_of`, `origin_of` and
 * `primary_origin` also accept preferences that have failed the checks.
 */
#include "commands/network/network_route/rules.h"

#include <arpa/inet.h>

#include <set>

#include "base/text.h"
#include "base/url.h"
#include "deployment.h"

namespace desktop_lib::commands::network_route {

namespace {

constexpr auto invalid_text = "线路清单无效";
constexpr auto foreign_text = "开发环境不能使用生产线路清单";

bool is_on_this_machine(const Url& url) {
    return url.is_http() && (url.host == "localhost" || url.host == "127.0.0.1");
}

bool is_service_host(std::string_view host) {
    const std::string_view domain = deployment::service_domain;
    // The character before the domain must be a dot. For the domain "service.example",
    // "r2.service.example" passes, but "evilservice.example" has an "l" there and fails. The index
    // can't be negative, because a host that ends with the domain without being equal to it is
    // longer.
    return host == domain ||
           (host.ends_with(domain) && host[host.size() - domain.size() - 1] == '.');
}

// Returns whether this is an IPv4 address that is neither private nor reserved for special
// purposes.
bool is_public_ipv4(const std::string& host) {
    std::array<std::uint8_t, 4> parts;
    // Accepts only four decimal numbers with dots. Host names fail here, and so do short forms
    // such as "0x7f.1", which some other parsers read as 127.0.0.1.
    if (inet_pton(AF_INET, host.c_str(), parts.data()) != 1) return false;
    const auto [a, b, c, d] = parts;
    const bool reserved =
        a == 0 || a == 10 || a == 127 || a >= 224 || (a == 100 && b >= 64 && b < 128) ||
        (a == 169 && b == 254) || (a == 172 && b >= 16 && b < 32) || (a == 192 && b == 168) ||
        (a == 192 && b == 0 && (c == 0 || c == 2)) || (a == 198 && (b == 18 || b == 19)) ||
        (a == 198 && b == 51 && c == 100) || (a == 203 && b == 0 && c == 113);
    return !reserved;
}

void require(bool valid) {
    if (!valid) throw Failure(invalid_text);
}

bool is_between(std::string_view text, std::size_t most) {
    return !text.empty() && text::length(text) <= most;
}

enum class Owner { service, user };

void check_route(const RouteEntry& route, Owner owner) {
    require(is_between(route.id, 128) && is_between(route.name, 40));
    const auto url = Url::parse(route.base_url);
    // An origin has no room for credentials, a query or a fragment, so they would silently get
    // lost when `origin_of` shortens the address.
    require(url && !url->has_credentials() && !url->query && !url->fragment);
    // `relay_base` appends "/v1" to the bare origin, so a route with another path would be called
    // at the wrong place.
    require(url->path == "/v1" || url->path == "/v1/");
    if (deployment::development()) {
        if (!is_on_this_machine(*url)) throw Failure(foreign_text);
        return;
    }
    require(url->scheme == "https");
    require(owner == Owner::user || is_service_host(*url->host) || is_public_ipv4(*url->host));
}

// Call this after `check_route`, because addresses that can't be parsed all have the origin "".
// Origins are compared, not whole addresses, since measurements are matched to routes by origin.
void check_distinct(const std::vector<RouteEntry>& routes) {
    std::set<std::string> ids, origins;
    for (const auto& route : routes) {
        require(ids.insert(route.id).second);
        require(origins.insert(origin_of(route)).second);
    }
}

}  // namespace

void check_catalog(const RouteCatalog& catalog) {
    require(catalog.schema_version == 1 && !catalog.version.empty());
    require(!catalog.routes.empty() && catalog.routes.size() <= 100);
    for (const auto& route : catalog.routes) check_route(route, Owner::service);
    check_distinct(catalog.routes);
    // `best_route` relies on this when it falls back to the primary route.
    require(std::ranges::count(catalog.routes, true, &RouteEntry::primary) == 1);
}

// Throws a Failure if the catalog's routes or the user's own routes are invalid. An address may be
// in both lists, because a new version of the catalog may contain an address that the user has
// added before.
void check_preferences(const RoutePreferences& preferences) {
    check_catalog(preferences.catalog);
    require(preferences.custom.size() <= 20);
    for (const auto& route : preferences.custom) {
        require(route.id.starts_with("custom:"));
        check_route(route, Owner::user);
    }
}

std::vector<RouteEntry> routes_of(const RoutePreferences& preferences) {
    auto routes = preferences.catalog.routes;
    // The order matters: searches for the primary route take the first match, so the catalog's
    // wins even if a route of the user is marked as primary too.
    routes.insert(routes.end(), preferences.custom.begin(), preferences.custom.end());
    return routes;
}

std::string origin_of(const RouteEntry& route) {
    const auto url = Url::parse(route.base_url);
    return url && url->is_http() ? url->origin() : "";
}

std::string primary_origin(const RoutePreferences& preferences) {
    const auto routes = routes_of(preferences);
    const auto primary = std::ranges::find(routes, true, &RouteEntry::primary);
    const auto origin = primary == routes.end() ? "" : origin_of(*primary);
    return is_usable_origin(origin) ? origin : deployment::primary_route;
}

bool is_usable_origin(const std::string& origin) {
    const auto url = Url::parse(origin);
    if (!url || !url->is_http() || url->origin() != origin) return false;
    return deployment::development() ? is_on_this_machine(*url) : url->scheme == "https";
}

}  // namespace desktop_lib::commands::network_route
