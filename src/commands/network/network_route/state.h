#pragma once

#include "base/guarded.h"
#include "commands/network/network_route/network_route.h"

namespace desktop_lib::commands::network_route {

// The known network routes, and which of them is in use. All source files in this folder share
// this. Everything except `failures` is also saved in a file.
struct SharedState {
    std::optional<std::string> origin;
    std::uint64_t revision = 0;
    std::optional<RoutePreferences> preferences;

    std::map<std::string, std::uint8_t> failures;  // Consecutive failures, by origin. Not saved.

    bool is_at(const RouteToken& route) const {
        return origin == route.origin && revision == route.revision;
    }
    RouteState for_pages() const;
};

// Returns the one `SharedState`, which all source files in this folder use. Callable from any
// thread.
Guarded<SharedState>& shared_state();

// Writes the state to its file.
void save(const SharedState& state);

struct RouteSample {
    std::string origin;
    double ms = 0;

    static constexpr auto fields = std::tuple{
        json::required("origin", &RouteSample::origin),
        json::required("ms", &RouteSample::ms),
    };
};

// Returns the route that the user has chosen (`manual_id`) if it has answered, otherwise the
// fastest one. If no route has answered, returns the user's choice, or else the route in use, or
// else the primary route.
RouteEntry best_route(const RoutePreferences& preferences, const std::vector<RouteSample>& samples,
                      const std::optional<std::string>& manual_id,
                      const std::optional<std::string>& origin_in_use);

}  // namespace desktop_lib::commands::network_route
