#pragma once

#include "commands/network/network_route/network_route.h"

// Which routes may be used. In development mode only those on this machine, else only those of the
// relay service and the user's own.
namespace desktop_lib::commands::network_route {

// Throw a Failure that says what is wrong.
void check_catalog(const RouteCatalog& catalog);
void check_preferences(const RoutePreferences& preferences);

// The catalog's routes, then the user's own.
std::vector<RouteEntry> routes_of(const RoutePreferences& preferences);
std::string origin_of(const RouteEntry& route);
// The primary route's origin, or the built-in one where the preferences have none that may be used:
// those in the file may have been refused, and stay all the same.
std::string primary_origin(const RoutePreferences& preferences);
// Whether the text is an origin that may be in use.
bool is_usable_origin(const std::string& origin);

}  // namespace desktop_lib::commands::network_route
