#include <chrono>

#include "base/crypto.h"
#include "base/log.h"
#include "base/times.h"
#include "commands/network/network_proxy/network_proxy.h"
#include "commands/network/network_route/rules.h"
#include "commands/network/network_route/state.h"

namespace desktop_lib::commands::network_route {

using namespace std::chrono_literals;

namespace {

constexpr int bearable_failures = 2;

// Returns how many milliseconds Korvel's server takes to answer at this address, or nothing if it
// doesn't answer.
Task<std::optional<double>> measure(const http::Client& client, std::string origin) {
    auto headers = client_headers();
    headers.add("cache-control", "no-cache");
    const auto url = fmt::format("{}/api/health?routeProbe={}-{}", origin, times::now_ms(),
                                 crypto::hex(crypto::random_bytes(4)));
    const auto start = times::steady_now();
    try {
        const auto response = co_await client.fetch({.url = url, .headers = headers}, 64 << 10);
        const std::chrono::duration<double, std::milli> duration = times::steady_now() - start;
        const auto body = json::try_parse(response.body);
        if (response.ok() && body && (*body)["ok"].boolean() == true) co_return duration.count();
    } catch (const http::RequestError&) {
    }
    co_return std::nullopt;
}

Task<std::vector<RouteSample>> measure_all(std::vector<std::string> origins) {
    auto options = network_proxy::builder();
    options.timeout = 5s;
    const http::Client client(std::move(options));

    std::vector<RouteSample> samples;
    const auto add = [&](std::string origin) -> Task<void> {
        if (const auto ms = co_await measure(client, origin)) samples.push_back({origin, *ms});
    };
    std::vector<Task<void>> probes;
    for (auto& origin : origins) probes.push_back(add(std::move(origin)));
    co_await all_of(std::move(probes));
    co_return samples;
}

// If requests already go to another address than the one that failed, returns the new address, so
// that the failed request can be repeated there. Otherwise, returns nothing.
std::optional<std::string> changed_origin(const SharedState& state, const RouteToken& failed) {
    return state.origin != failed.origin ? state.origin : std::nullopt;
}

// Switches to the best address at which Korvel's servers have answered, and returns that address,
// so that the failed request can be repeated there.
std::optional<std::string> take_best(App& app, const RouteToken& failed,
                                     const std::vector<RouteSample>& samples) {
    std::optional<RouteState> changed;
    auto origin = shared_state().with([&](SharedState& state) -> std::optional<std::string> {
        if (!state.is_at(failed)) return changed_origin(state, failed);
        const auto best =
            origin_of(best_route(*state.preferences, samples, state.preferences->manual_id, {}));
        if (best == state.origin) return best;

        state = {.origin = best,
                 .revision = state.revision + 1,
                 .preferences = std::move(state.preferences)};
        try {
            save(state);
        } catch (const Failure& failure) {
            log_line("[network-route] the new route was not saved: {}", failure.message());
        }
        changed = state.for_pages();
        return best;
    });
    if (changed) app.emit(route_changed, *changed);
    return origin;
}

}  // namespace

void model_result(App& app, const std::optional<RouteToken>& route,
                  std::optional<std::string_view> failure_code) {
    if (!route) return;
    bool look_for_another = false;
    try {
        shared_state().with([&](SharedState& state) {
            if (!state.is_at(*route)) return;
            auto& failures = state.failures[route->origin];
            const bool network_failed = failure_code && failure_code->starts_with("net_");
            failures = network_failed ? std::min(failures + 1, 255) : 0;
            look_for_another = failures > bearable_failures;
        });
    } catch (const Failure&) {
        return;
    }
    // Without a network, every request fails and gets here. So look for another network route only
    // if no other search is running.
    static std::atomic<bool> searching = false;
    if (!look_for_another || searching.exchange(true)) return;
    const auto change = [](App& app, RouteToken failed) -> Task<void> {
        struct Search {
            ~Search() { searching = false; }
        } const until_done;
        co_await fallback(app, std::move(failed));
    };
    app.background().start(change(app, *route));
}

Task<std::optional<std::string>> fallback(App& app, RouteToken failed) {
    static TaskMutex one_at_a_time;
    const auto held = co_await one_at_a_time.lock();

    const auto state = shared_state().copy();
    if (!state.is_at(failed)) co_return changed_origin(state, failed);
    if (!state.preferences) co_return std::nullopt;

    auto origins = state.for_pages().origins;
    std::erase_if(origins, [](const std::string& origin) { return !is_usable_origin(origin); });
    const auto samples = co_await measure_all(std::move(origins));
    if (samples.empty()) co_return std::nullopt;
    co_return co_await blocking([&] { return take_best(app, failed, samples); });
}

}  // namespace desktop_lib::commands::network_route
