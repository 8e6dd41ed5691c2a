/*
 * Tests the route rules outside development mode, where addresses on this machine are refused. The
 * first case puts one address after another into otherwise valid preferences, as a catalog route
 * and as the user's own. The others check which origin comes out of refused preferences and out of
 * a saved file.
 */
#include "commands/network/network_route/rules.h"

#include <doctest/doctest.h>

#include "deployment.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace desktop_lib::commands::network_route;

namespace {

// The first route is valid and primary, so whether the checks pass depends on `base_url` alone.
RoutePreferences preferences_with(const std::string& base_url) {
    return {.catalog = {.schema_version = 1,
                        .version = "1",
                        .routes = {{"a", "线路一", "https://relay.korvel-service.example/v1", true},
                                   {"b", "线路二", base_url}}}};
}

bool is_allowed(const RoutePreferences& preferences) {
    try {
        check_preferences(preferences);
        return true;
    } catch (const Failure& failure) {
        // Development mode refuses foreign addresses with another message, so this also notices a
        // test that runs in the wrong mode.
        CHECK(failure.message() == "线路清单无效");
        return false;
    }
}

}  // namespace

TEST_CASE("routes lead to the service, the user's own to any host, always encrypted") {
    struct Case {
        std::string base_url;
        bool allowed, allowed_as_own;
    };
    const Case cases[] = {
        {"https://korvel-service.example:8443/v1/", true, true},
        {"https://8.8.8.8/v1", true, true},
        {"https://evilkorvel-service.example/v1", false, true},
        {"https://192.168.1.2/v1", false, true},
        {"https://0x7f.1/v1", false, true},
        {"http://r2.korvel-service.example/v1", false, false},
        {"http://127.0.0.1:8787/v1", false, false},
        {"https://r2.korvel-service.example/v2", false, false},
        {"https://r2.korvel-service.example/v1?a", false, false},
        {"https://user@r2.korvel-service.example/v1", false, false},
        {"https://relay.korvel-service.example:443/v1/", false, true},  // Same as the first route.
    };
    for (const auto& [base_url, allowed, allowed_as_own] : cases) {
        CAPTURE(base_url);
        CHECK(is_allowed(preferences_with(base_url)) == allowed);
        // Makes the catalog valid again, so that only the user's route can cause a refusal.
        auto own = preferences_with("https://r2.korvel-service.example/v1");
        own.custom = {{"custom:1", "自己的", base_url}};
        CHECK(is_allowed(own) == allowed_as_own);
        // Without the prefix "custom:", even an address that was allowed above must fail.
        own.custom[0].id = "1";
        CHECK_FALSE(is_allowed(own));
    }
}

TEST_CASE("preferences that were refused still lead to a primary route") {
    // The empty address of the second route makes these preferences invalid, but `primary_origin`
    // looks only at the primary one.
    auto preferences = preferences_with("");
    preferences.catalog.routes[0].base_url = "https://r2.korvel-service.example/v1";
    CHECK(primary_origin(preferences) == "https://r2.korvel-service.example");
    preferences.catalog.routes[0].base_url = "http://elsewhere.example/v1";
    CHECK(primary_origin(preferences) == deployment::primary_route);
    preferences.catalog.routes.clear();
    CHECK(primary_origin(preferences) == deployment::primary_route);
}

TEST_CASE("a saved origin counts only where keys may go") {
    TestHome home;
    // Redirects `state_path` into the test's folder. There is no file yet, so the first check
    // covers a missing one.
    home.set("KORVEL_ROUTE_STATE_PATH", (home / "route.json").native());
    CHECK(persisted_origin() == std::nullopt);
    const std::pair<std::string, bool> cases[] = {
        {"https://relay.example:8443", true},
        {"http://relay.example", false},
        {"https://relay.example/", false},
        {"https://a@relay.example", false},
        {"file:///etc", false},
    };
    for (const auto& [origin, usable] : cases) {
        CAPTURE(origin);
        // The unknown member "later" must not prevent reading. Each round overwrites the file, and
        // `persisted_origin` reads it anew, so no state carries over.
        home.write("route.json",
                   fmt::format(R"({{"version":1,"origin":"{}","revision":1,"later":0}})", origin));
        CHECK(persisted_origin() == (usable ? std::optional(origin) : std::nullopt));
    }
}
