#pragma once

#include "commands/network/network_route/network_route.h"

// Which network routes may be used. In development mode, these are addresses on this computer;
// otherwise, those of Korvel's service and those that the user has added.
namespace desktop_lib::commands::network_route {

// These throw a Failure if the routes are malformed or may not be used.
void check_catalog(const RouteCatalog& catalog);
void check_preferences(const RoutePreferences& preferences);

// Returns the catalog's routes, followed by those that the user has added.
std::vector<RouteEntry> routes_of(const RoutePreferences& preferences);
std::string origin_of(const RouteEntry& route);
// Returns the origin of the primary route, or a built-in one if the preferences contain none that
// may be used. That can happen, because invalid preferences are loaded from the file nevertheless.
std::string primary_origin(const RoutePreferences& preferences);
// Returns whether the text is an origin to which we may send requests.
bool is_usable_origin(const std::string& origin);

}  // namespace desktop_lib::commands::network_route
