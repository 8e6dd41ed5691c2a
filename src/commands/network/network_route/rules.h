#pragma once

#include "commands/network/network_route/network_route.h"

// Rules for network routes, the addresses at which Korvel's servers can be reached. Routes come
// from Korvel's catalog or from the user. In development mode, all of them must be on this
// computer.
namespace desktop_lib::commands::network_route {

// These throw a Failure if the routes are malformed or may not be used.
void check_catalog(const RouteCatalog& catalog);
void check_preferences(const RoutePreferences& preferences);

// Returns the catalog's routes, followed by those that the user has added.
std::vector<RouteEntry> routes_of(const RoutePreferences& preferences);
std::string origin_of(const RouteEntry& route);
// Returns the origin of the primary route. If that route is missing or may not be used, returns a
// built-in origin. This can happen if the saved preferences are invalid.
std::string primary_origin(const RoutePreferences& preferences);
// Returns whether the text is an origin to which we may send requests.
bool is_usable_origin(const std::string& origin);

}  // namespace desktop_lib::commands::network_route
