#include <doctest/doctest.h>

#include "application/application.h"
#include "commands/network/network_route/state.h"
#include "net/http_server.h"
#include "shell/headless/headless_shell.h"
#include "support/patience.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace desktop_lib::commands::network_route;
using namespace std::chrono_literals;

TEST_CASE("three failures of the network in a row change the route") {
    TestHome home;
    home.set("KORVEL_ROUTE_STATE_DEV", "1");
    std::atomic<int> measured = 0;
    Signal go_on;
    go_on.give();
    http::Server relay({}, [&](http::Exchange& exchange) -> Task<void> {
        ++measured;
        co_await go_on.wait();
        co_await exchange.respond(200, {}, R"({"ok":true})");
    });
    // Remove the routes at the end, because other tests expect none.
    struct Undone {
        ~Undone() {
            shared_state().with([](SharedState& state) { state = {}; });
        }
    } const at_the_end;
    const auto gone = "http://127.0.0.1:1";
    const auto good = fmt::format("http://127.0.0.1:{}", relay.port());
    const std::vector<RouteEntry> routes{{"a", "a", std::string(gone) + "/v1", true},
                                         {"b", "b", good + "/v1"}};
    shared_state().with([&](SharedState& state) {
        state = {.origin = gone,
                 .revision = 1,
                 .preferences = RoutePreferences{.catalog = {1, "1", routes}}};
    });

    std::promise<std::string> changed;
    const auto folders = application_folders();
    shell::HeadlessShell shell(
        application_context(folders),
        [&](std::string_view event, const std::string& payload, const auto&) {
            if (event == route_changed.name) changed.set_value(payload);
        });
    App app(shell, folders);

    const auto route = request_route();
    const std::optional<std::string_view> codes[] = {
        "net_refused", "net_dns", "stream_interrupted", "net_tls", "net_tls", std::nullopt,
        "net_tls",     "net_tls",
    };
    for (const auto& code : codes) model_result(app, route, code);
    auto event = changed.get_future();
    CHECK(event.wait_for(50ms) == std::future_status::timeout);

    model_result(app, route, "net_timeout");
    REQUIRE(event.wait_for(patience) == std::future_status::ready);
    CHECK(json::read<RouteState>(event.get()).origin == good);
    CHECK(relay_base("") == good + "/v1");

    // Requests that fail at the same time, as without a network, start only one search for another
    // network route.
    measured = 0;
    go_on = {};
    while (measured == 0) model_result(app, request_route(), "net_dns");
    for (int i = 0; i < 100; ++i) model_result(app, request_route(), "net_dns");
    go_on.give();
    Runtime::shared().run(fallback(app, *request_route()));
    CHECK(measured == 2);
}
