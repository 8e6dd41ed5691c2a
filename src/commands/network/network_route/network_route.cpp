/*
 * Holds the route in use in one `SharedState` and mirrors it in a JSON file, so that it survives a
 * restart. `on_start` fills the state from the file, and `configure` replaces it, file first and
 * memory second. Requests read the origin through `request_route`, directly or by way of `origin`
 * and `relay_base`. `choose` only works out which route a page should take from its measurements;
 * the route in use changes once the page passes it to `configure`. The revision ties these steps
 * together: a page must name the one it has seen, or its change is refused.
 */
#include "commands/network/network_route/network_route.h"

#include "base/files.h"
#include "base/log.h"
#include "commands/network/network_route/fetch.h"
#include "commands/network/network_route/rules.h"
#include "commands/network/network_route/state.h"
#include "commands/network/state_path.h"
#include "deployment.h"

namespace desktop_lib::commands::network_route {

// ---- The file

namespace {

struct StoredRoute {
    // `save` doesn't set this member, so the default is what gets written. It must match the
    // version that `read_stored` accepts, or the next start ignores the file.
    std::uint32_t version = 1;
    std::optional<std::string> origin;
    std::uint64_t revision = 0;
    std::optional<RoutePreferences> preferences;

    static constexpr auto fields = std::tuple{
        json::required("version", &StoredRoute::version),
        json::optional("origin", &StoredRoute::origin),
        json::required("revision", &StoredRoute::revision),
        json::optional("preferences", &StoredRoute::preferences),
    };
};

// Returns nothing if the file is missing or can't be read.
std::optional<StoredRoute> read_stored() {
    try {
        auto stored = json::read<StoredRoute>(files::read(state_path(), 4 << 20));
        // A file with another version counts as missing, so the caller starts without a route
        // instead of misreading its members.
        if (stored.version == 1) return stored;
    } catch (const Failure&) {
    }
    return std::nullopt;
}

// Turns the exceptions of `check_preferences` into a plain answer. Absent members are valid: a
// file may hold preferences without an origin, or neither.
bool is_valid(const StoredRoute& stored) {
    try {
        if (stored.preferences) check_preferences(*stored.preferences);
        return !stored.origin || is_usable_origin(*stored.origin);
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace

// ---- The state

Guarded<SharedState>& shared_state() {
    static Guarded<SharedState> state({}, "无法读取线路");
    return state;
}

RouteState SharedState::for_pages() const {
    RouteState state{.origin = origin, .revision = revision, .preferences = preferences};
    if (!preferences) return state;
    for (const auto& route : routes_of(*preferences)) {
        const auto address = origin_of(route);
        if (std::ranges::find(state.origins, address) == state.origins.end()) {
            state.origins.push_back(address);
        }
    }
    state.catalog = preferences->catalog;
    state.manual_id = preferences->manual_id;
    return state;
}

void on_start(App&) {
    const auto stored = read_stored();
    if (!stored) return;
    const bool valid = is_valid(*stored);
    if (!valid) {
        log_line("[network-route] stored route rejected for current application environment");
    }
    shared_state().with([&](SharedState& state) {
        // Kept even if the stored route is rejected, because `primary_origin` can still find an
        // address in such preferences. Code that needs valid ones must check them again, as
        // `choose` does. The origin stays empty in that case, so `relay_base` returns its
        // fallback, and the revision stays 0.
        state.preferences = stored->preferences;
        if (!valid) return;
        state.origin = stored->origin;
        state.revision = stored->revision;
    });
}

void save(const SharedState& state) {
    const auto path = state_path();
    files::make_folders(path.parent_path());
    files::write_atomic(path, json::to_text(StoredRoute{.origin = state.origin,
                                                        .revision = state.revision,
                                                        .preferences = state.preferences}));
}

std::optional<std::string> origin() {
    const auto route = request_route();
    return route ? std::optional(route->origin) : std::nullopt;
}

std::string relay_base(const std::string& fallback) {
    const auto active = origin();
    return active ? *active + "/v1" : fallback;
}

std::optional<RouteToken> request_route() {
    try {
        // Origin and revision are read in one step. With two separate reads, a `configure` in
        // between could pair the old origin with the new revision, and `SharedState::is_at` would
        // then judge the token wrongly.
        return shared_state().with([](const SharedState& state) -> std::optional<RouteToken> {
            if (!state.origin) return std::nullopt;
            return RouteToken{*state.origin, state.revision};
        });
    } catch (const Failure&) {
        return std::nullopt;
    }
}

// Reads the file on each call and leaves the shared state alone. Only the origin is checked here,
// not the preferences stored beside it.
std::optional<std::string> persisted_origin() {
    const auto stored = read_stored();
    return stored && stored->origin && is_usable_origin(*stored->origin) ? stored->origin
                                                                         : std::nullopt;
}

// ---- Choosing a route

RouteEntry best_route(const RoutePreferences& preferences, const std::vector<RouteSample>& samples,
                      const std::optional<std::string>& manual_id,
                      const std::optional<std::string>& origin_in_use) {
    // The preferences must have passed `check_preferences`: the code below dereferences the
    // fastest and the primary route without testing for the end, which needs a catalog that isn't
    // empty and has a primary route.
    const auto routes = routes_of(preferences);
    const auto time_of = [&](const RouteEntry& route) -> std::optional<double> {
        const auto sample = std::ranges::find(samples, origin_of(route), &RouteSample::origin);
        return sample == samples.end() ? std::nullopt : std::optional(sample->ms);
    };
    // An empty `manual_id` equals no route's id, so the search then ends at `routes.end()`, as it
    // does for an id that has left the list. The search for `origin_in_use` below works alike.
    const auto manual = std::ranges::find(routes, manual_id, &RouteEntry::id);
    if (manual != routes.end() && time_of(*manual)) return *manual;

    const auto unmeasured = std::numeric_limits<double>::infinity();
    // Routes without a sample count as infinitely slow, so any finite time beats them. With
    // samples of 80 ms for A and 35 ms for B, B wins, unless `manual_id` names A, which was
    // returned above. On a tie, the earlier route wins, so the catalog goes before the user's
    // routes.
    const auto fastest = std::ranges::min_element(
        routes, {}, [&](const RouteEntry& route) { return time_of(route).value_or(unmeasured); });
    if (time_of(*fastest)) return *fastest;

    if (manual != routes.end()) return *manual;
    const auto in_use = std::ranges::find(routes, origin_in_use, origin_of);
    if (in_use != routes.end()) return *in_use;
    return *std::ranges::find(routes, true, &RouteEntry::primary);
}

namespace {

struct RouteChoice {
    std::string id;
    std::string origin;

    static constexpr auto fields = std::tuple{
        json::required("id", &RouteChoice::id),
        json::required("origin", &RouteChoice::origin),
    };
};

RouteChoice choose(const std::vector<RouteSample>& samples,
                   const std::optional<std::string>& manual_id) {
    // Works on a copy, so the state isn't held during the choice and may have changed when the
    // page receives the answer. The revision check in `configure` catches that.
    const auto state = shared_state().copy();
    if (!state.preferences) throw Failure("线路尚未初始化");
    check_preferences(*state.preferences);
    const auto route = best_route(*state.preferences, samples, manual_id, state.origin);
    return {route.id, origin_of(route)};
}

// ---- Changing the routes

enum class RouteChangeStatus { applied, superseded };
constexpr auto json_names(RouteChangeStatus) {
    return std::array{json::named("applied", RouteChangeStatus::applied),
                      json::named("superseded", RouteChangeStatus::superseded)};
}

struct RouteChange {
    RouteChangeStatus status;
    RouteState state;

    static constexpr auto fields = std::tuple{
        json::required("status", &RouteChange::status),
        json::required("state", &RouteChange::state),
    };
};

RouteChange configure(App& app, const std::string& origin, const RoutePreferences& preferences,
                      std::uint64_t expected_revision) {
    const auto change = shared_state().with([&](SharedState& state) -> RouteChange {
        // Suppose two pages have both seen revision 4. The first change is saved as 5; the second
        // still expects 4 and gets "superseded" along with the current state, from which it can
        // start again. This comes before the checks, so an outdated request never fails because of
        // its contents.
        if (state.revision != expected_revision) {
            return {RouteChangeStatus::superseded, state.for_pages()};
        }
        check_preferences(preferences);
        const auto routes = routes_of(preferences);
        if (std::ranges::find(routes, origin, origin_of) == routes.end()) {
            throw Failure("线路清单无效");
        }
        // `failures` isn't set, so each applied change also resets the failure counts of all
        // origins.
        const SharedState next{
            .origin = origin, .revision = state.revision + 1, .preferences = preferences};
        try {
            // Must come before the assignment to `state`: if writing fails, the exception leaves
            // the old route and revision in use, and no page hears of a change.
            save(next);
        } catch (const Failure& failure) {
            throw Failure(fmt::format("无法保存线路：{}", failure.message()));
        }
        state = next;
        return {RouteChangeStatus::applied, state.for_pages()};
    });
    // Sent after `with` has returned, so that the shared state isn't held while the event goes
    // out.
    if (change.status == RouteChangeStatus::applied) app.emit(route_changed, change.state);
    return change;
}

}  // namespace

void add_commands(Commands& commands) {
    commands.event(route_changed);
    commands.in_order("network_route_is_dev", deployment::development);
    commands.in_order("network_route_snapshot", [] { return shared_state().copy().for_pages(); });
    commands.in_order("configure_network_route", configure, "origin", "preferences",
                      "expectedRevision");
    commands.in_order("choose_network_route", choose, "samples", "manualId");
}

}  // namespace desktop_lib::commands::network_route
