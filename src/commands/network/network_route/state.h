#pragma once

#include "base/guarded.h"
#include "commands/network/network_route/network_route.h"

namespace desktop_lib::commands::network_route {

// The state itself, as the module's files share it. The file holds the same.
struct Current {
    std::optional<std::string> origin;
    std::uint64_t revision = 0;
    std::optional<RoutePreferences> preferences;

    std::map<std::string, std::uint8_t> failures;  // In a row, by origin. Not kept.

    bool is_at(const RouteToken& route) const {
        return origin == route.origin && revision == route.revision;
    }
    RouteState for_pages() const;
};

// Callable from any thread.
Guarded<Current>& current();

// Writes the file.
void save(const Current& state);

struct RouteSample {
    std::string origin;
    double ms = 0;

    static constexpr auto fields = std::tuple{
        json::required("origin", &RouteSample::origin),
        json::required("ms", &RouteSample::ms),
    };
};

// The best of the routes: the manual one if it was measured, else the fastest. Without measurements
// the manual one, the one in use or the primary, whichever there is first.
RouteEntry best_route(const RoutePreferences& preferences, const std::vector<RouteSample>& samples,
                      const std::optional<std::string>& manual_id,
                      const std::optional<std::string>& origin_in_use);

}  // namespace desktop_lib::commands::network_route
